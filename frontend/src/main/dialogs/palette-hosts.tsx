import { observer } from "mobx-react-lite";
import { useLayoutEffect } from "react";
import { focusPlace, isFocusNowhere, returnFocusTo } from "#shared/runtime/page/focus.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import type { PaletteEvent } from "#shared/types/palette.ts";
import { OverlayModal } from "../../components/overlay/overlay-modal.tsx";
import { useShortcutLayer } from "../../components/shortcut/use-shortcut.ts";
import { runtime } from "../../runtime.ts";

export const CommandPaletteHost = observer(function CommandPaletteHost() {
  return runtime.actions.isOpen && <OpenPalette />;
});

const OpenPalette = observer(function OpenPalette() {
  const { actions } = runtime;
  const close = () => actions.closePalette();
  useShortcutLayer("command-palette", { escape: close, "mod+k": close });
  useLayoutEffect(borrowKeyboard, []);

  return (
    <OverlayModal
      open
      contentKey={PanelContentKey.CommandPalette}
      contentProps={actions.viewModel}
      maxWidth={560}
      stageHeight={440}
      onAction={(event) => actions.dispatch(event as PaletteEvent)}
      onOpenChange={close}
    />
  );
});

/**
 * The field that had the keyboard gets it back only if the palette has led nowhere else: its focus
 * would make its pane the active one again.
 */
function borrowKeyboard() {
  const activeTab = () => runtime.panes.activePane.tabs.activeTab;
  const [place, tab] = [focusPlace(), activeTab()];
  if (place.element instanceof HTMLElement) place.element.blur();
  window.addEventListener("keydown", takeEarlyKey, { capture: true });
  return () => {
    window.removeEventListener("keydown", takeEarlyKey, { capture: true });
    const giveBack = () => isFocusNowhere() && activeTab() === tab && returnFocusTo(place);
    // At once for the next key, and again when a panel that was still there has gone.
    queueMicrotask(giveBack);
    setTimeout(giveBack);
  };
}

/** What is typed before the panel has the keyboard is meant for the palette, not for a message. */
function takeEarlyKey(event: KeyboardEvent) {
  const { key, target } = event;
  const isInDialog = target instanceof Element && target.closest("[role=dialog]");
  if (isInDialog || event.ctrlKey || event.metaKey) return;
  const { actions } = runtime;
  if (key === "Backspace") actions.setQuery(actions.query.slice(0, -1));
  else if (key?.length === 1) actions.setQuery(actions.query + key);
  else if (key !== "Enter") return;
  event.preventDefault();
  event.stopPropagation();
}

export const ShortcutPanelHost = observer(function ShortcutPanelHost() {
  return runtime.shortcut.panelOpen && <OpenShortcutPanel />;
});

const OpenShortcutPanel = observer(function OpenShortcutPanel() {
  const { shortcut } = runtime;
  const close = () => shortcut.closePanel();
  useShortcutLayer("shortcut-panel", { escape: close, "mod+/": close });

  return (
    <OverlayModal
      open
      contentKey={PanelContentKey.ShortcutPanel}
      contentProps={{ shortcuts: shortcut.allShortcuts, debugState: null }}
      maxWidth={380}
      placement="top-right"
      onAction={close}
      onOpenChange={close}
    />
  );
});
