import { when } from "mobx";
import { observer } from "mobx-react-lite";
import { useLayoutEffect } from "react";
import {
  hasInteractivePanel,
  preparePanels,
} from "#shared/runtime/ground/overlay/overlay-client.ts";
import { focusPlace, isFocusNowhere, returnFocusTo } from "#shared/runtime/ground/page/focus.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import type { PaletteEvent } from "#shared/types/palette.ts";
import { OverlayModal } from "../../components/overlay/overlay-modal.tsx";
import { useShortcutLayer } from "../../components/shortcut/use-shortcut.ts";
import { runtime } from "../../runtime.ts";
import { useFetchAhead } from "../use-fetch-ahead.ts";

export const CommandPaletteHost = observer(function CommandPaletteHost() {
  useFetchAhead(prepare);
  const { isOpen, openNumber } = runtime.actions;
  return isOpen && <OpenPalette key={openNumber} />;
});

function prepare() {
  runtime.actions.loadList();
  runtime.mentions.prepare();
  preparePanels();
  // The search for file names knows what the tree has listed.
  runtime.drive.openTree().catch(() => {});
}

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
  const { chat } = runtime.panes;
  chat.waitsForPress = false;
  const activeTab = () => runtime.panes.activePane.tabs.activeTab;
  const [place, tab] = [focusPlace(), activeTab()];
  if (place.element instanceof HTMLElement) place.element.blur();
  const tryNow = () => {
    const opened = activeTab();
    // The space may have gone in the middle of a word.
    if (!isFocusNowhere() || chat.waitsForPress) return;
    if (opened === tab) returnFocusTo(place);
    // A tab that was in view already does not take the keyboard by itself.
    else if (opened?.type === "thread") opened.content?.composer.input.requestFocusEnd();
  };
  const giveBack = () => {
    // At once for the next key, and again when a panel that was still there has gone.
    queueMicrotask(tryNow);
    setTimeout(tryNow);
  };
  return () => {
    giveBack();
    // A dialog that a command has opened knows only the palette as the place to go back to.
    setTimeout(() => when(() => !hasInteractivePanel(), giveBack));
  };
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
