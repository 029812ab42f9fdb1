import { isComposingKey } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";
import { ownEscapeAttribute } from "../components/overlay/inside-panel.ts";
import type { OpenPanels } from "./open-panels.ts";

/** Marks what a frame itself floats, so that it can be told from lists that its content opens. */
export const panelFrameAttribute = "data-panel-frame";

const openInnerLayer = `[data-radix-popper-content-wrapper] > [data-state="open"]:not([${panelFrameAttribute}]), [${ownEscapeAttribute}]`;

/**
 * Escape closes the topmost panel before anything in it or in the page sees the key. A list or menu
 * that is open inside the panel goes first, by itself: else what was typed in the panel is lost.
 */
export function installEscapeKey(panels: OpenPanels, layer: HTMLElement): Disposer {
  const closeTop = (event: KeyboardEvent) => {
    const { top } = panels;
    if (!top || panels.host.hasKeyboard?.() === false) return;
    // Submenus go together with their menu.
    if (top.kind !== "menu" && layer.querySelector(openInnerLayer)) return;
    event.preventDefault();
    event.stopPropagation();
    panels.dismiss(top.id, "escape");
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== "Escape" || isComposingKey(event)) return;
    closeTop(event);
    panels.relay?.expectClose();
  };
  window.addEventListener("keydown", onKeyDown, { capture: true });
  return () => window.removeEventListener("keydown", onKeyDown, { capture: true });
}
