import type { PanelRect } from "#shared/types/overlay.ts";

/** Where an element is in the window, in whole pixels. */
export function roundedRect(element: Element): PanelRect {
  const { x, y, width, height } = element.getBoundingClientRect();
  return {
    x: Math.round(x),
    y: Math.round(y),
    width: Math.round(width),
    height: Math.round(height),
  };
}
