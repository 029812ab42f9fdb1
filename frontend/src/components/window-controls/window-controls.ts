import type { EffectiveTheme } from "#shared/theme/theme-mode.ts";
import { windowControlsReserve } from "../tokens/sizes.ts";
import {
  type ControlsLayout,
  controlGlyphs,
  restoreGlyphs,
  type WindowControl,
} from "./control-glyphs.ts";
import { windowControlsStyle, windowControlsStyleId } from "./window-controls-style.ts";

// Plain functions on a document: the same markup stands in the main page before any view exists,
// and in the overlay page while a dialog covers the window.

const controlOrder: Record<ControlsLayout, WindowControl[]> = {
  mac: ["close", "minimize", "maximize"],
  windows: ["minimize", "maximize", "close"],
  linux: ["minimize", "maximize", "close"],
};

interface RenderOptions {
  contentId?: string;
  idPrefix?: string;
  variant?: ControlsLayout;
  /** The accessible label of the macOS maximise button. */
  maximizeLabel?: string;
}

/** The three buttons of a window as markup. */
export function renderWindowControls({
  contentId,
  idPrefix = "window-control-",
  variant = "mac",
  maximizeLabel = "Enter full screen",
}: RenderOptions = {}): string {
  const labels: Record<WindowControl, string> = {
    close: "Close window",
    minimize: "Minimize window",
    maximize: variant === "mac" ? maximizeLabel : "Maximize window",
  };
  const buttons = controlOrder[variant].map((control) => {
    const disc = (place: string) =>
      `<span class="tv-window-controls-${place}" data-control-color="${control}"></span>`;
    const discs = variant === "mac" ? disc("outer") + disc("inner") : "";
    return `<button type="button" id="${idPrefix}${control}" tabindex="-1" aria-label="${labels[control]}" data-window-control="${control}">${discs}${controlGlyphs[variant][control]}${control === "maximize" ? restoreGlyphs[variant] : ""}</button>`;
  });
  const id = contentId ? ` id="${contentId}"` : "";
  return `<div${id} class="tv-window-controls--${variant}">${buttons.join("")}</div>`;
}

/** Draws the buttons of a layout into the corner in which it has them. */
export function placeWindowControls(box: HTMLElement, layout: ControlsLayout) {
  box.innerHTML = renderWindowControls({ contentId: "window-controls-content", variant: layout });
  const isOnLeft = layout === "mac";
  Object.assign(box.style, {
    width: `${windowControlsReserve(layout)}px`,
    left: isOnLeft ? "0" : "auto",
    right: isOnLeft ? "auto" : "0",
    paddingLeft: isOnLeft ? "12px" : "0",
    paddingRight: layout === "linux" ? "12px" : "0",
  });
}

/** Adds the style of all three looks, once a document. */
export function injectWindowControlsStyle(page: Document, id = windowControlsStyleId) {
  if (page.getElementById(id)) return;
  const style = page.createElement("style");
  style.id = id;
  style.textContent = windowControlsStyle;
  page.head.append(style);
}

/** Over a blocking gate in the dark, the usual glyph colour is too faint. */
export function needsBrightWindowGlyphs(isGateShown: boolean, theme: EffectiveTheme): boolean {
  return isGateShown && theme === "dark";
}
