import { reaction } from "mobx";
import { KeyRelay } from "#shared/runtime/ground/overlay/key-relay.ts";
import { isFocusNowhere } from "#shared/runtime/ground/page/focus.ts";
import { textFields } from "#shared/runtime/ground/page/text-fields.ts";
import { isComposingKey } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import { type Disposer, Disposers } from "#shared/runtime/ground/stores/disposers.ts";
import { takesKeyboard } from "#shared/types/overlay.ts";
import type { OpenPanels } from "./open-panels.ts";

/**
 * Has the keyboard while its dialog does what was chosen. A field can't be disabled meanwhile, as it would lose that. Who
 * types a password once more means the same field, and nothing else may show it.
 */
const busyControl = "[aria-busy=true], [readonly][aria-disabled=true]:not([type=password])";

/** Where panels have a page of their own, what is typed there for the client goes to that, and so do its chords. */
export function relayKeys(panels: OpenPanels): Disposer | null {
  const { typedKeys } = panels.host;
  if (!typedKeys) return null;
  const isForHere = () => panels.list.some(({ spec }) => takesKeyboard(spec));
  const relay = new KeyRelay(typedKeys, {
    isForHere,
    isReady: () => document.activeElement?.closest("[role=dialog], [role=menu], iframe") != null,
    isBusy: () => document.activeElement?.matches(busyControl) === true,
    onStray: () => panels.emit({ type: "panel:yield-focus", panelId: "" }),
  });
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.defaultPrevented || isComposingKey(event) || !isChord(event)) return;
    const { key, code, metaKey: meta, ctrlKey: control, altKey: alt, shiftKey: shift } = event;
    const isEditable = event.target instanceof Element && event.target.matches(textFields);
    const { repeat: isRepeat } = event;
    const input = { type: "keyDown", key, code, meta, control, alt, shift, isEditable, isRepeat };
    // It leads on from a notice into the client's page.
    if (key === "F6") panels.emit({ type: "panel:yield-focus", panelId: "" });
    panels.emit({ type: "panel:shortcut", input });
    // What is typed next is for the address field.
    if (/^[lt]$/i.test(key) && (control || meta)) relay.expectClose();
  };
  const stopRelay = relay.start();
  panels.relay = relay;
  window.addEventListener("keydown", onKeyDown);

  /** Whoever comes to the notices without a mouse begins at the first button. */
  const enterNotices = () => {
    const isAsked = panels.list.some(({ spec }) => spec.kind === "widget" && takesKeyboard(spec));
    if (!isAsked || !isFocusNowhere()) return;
    document.documentElement.toggleAttribute("data-walking", true);
    document.querySelector<HTMLElement>("[data-region=notices] button")?.focus();
  };
  window.addEventListener("focus", enterNotices);

  const busy = new MutationObserver(() => relay.replay());
  busy.observe(document.body, { subtree: true, attributeFilter: ["aria-busy", "aria-disabled"] });

  const disposers = new Disposers();
  disposers.add(
    stopRelay,
    () => {
      panels.relay = null;
      busy.disconnect();
    },
    reaction(isForHere, () => {
      relay.replay();
      enterNotices();
    }),
    () => {
      window.removeEventListener("keydown", onKeyDown);
      window.removeEventListener("focus", enterNotices);
    },
  );
  return () => disposers.dispose();
}

function isChord(event: KeyboardEvent): boolean {
  const { key, ctrlKey, altKey, metaKey } = event;
  if (event.getModifierState("AltGraph")) return false;
  return ctrlKey || altKey || metaKey || /^F\d+$/.test(key);
}
