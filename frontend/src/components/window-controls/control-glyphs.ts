/*
 * Holds the SVG markup of the window buttons as strings, one set for each controls layout. One
 * helper builds every drawing, so that class, size and `aria-hidden` stay alike, and the layouts
 * differ in stroke, colour and path. The restore drawings stand apart because they are a second
 * look of the maximize button, not a fourth control; for mac that string is empty.
 */
import type { ControlsLayout } from "#shared/runtime/workspace/frame/controls-layout.ts";

export type { ControlsLayout };
export type WindowControl = "close" | "minimize" | "maximize";

type Glyphs = Record<WindowControl, string>;

/**
 * `more` is appended right behind the class name, so it must begin with a space.
 */
function glyph(size: number, viewBox: string, attributes: string, path: string, more = ""): string {
  return `<svg class="tv-window-controls-glyph${more}" aria-hidden="true" width="${size}" height="${size}" viewBox="${viewBox}" ${attributes}><path d="${path}"/></svg>`;
}

/**
 * Mac glyphs have fixed colours, while the other two layouts take the text colour of their button.
 */
const macLine = (color: string) =>
  `fill="none" stroke="${color}" stroke-width="1.2" stroke-linecap="round"`;
/**
 * One unit is one pixel here, so a 1 wide stroke along .5 fills the pixel from 0 to 1. The square
 * from .5 to 9.5 thus covers exactly the box of 10; whole coordinates would spread the stroke over
 * two pixels.
 */
const windowsLine = 'fill="none" stroke="currentColor" stroke-width="1"';
const linuxLine = `${windowsLine} stroke-linecap="round" stroke-linejoin="round"`;

export const controlGlyphs: Record<ControlsLayout, Glyphs> = {
  mac: {
    close: glyph(8, "0 0 8 8", macLine("#7E0508"), "M1.5 1.5l5 5M6.5 1.5l-5 5"),
    minimize: glyph(8, "0 0 8 8", macLine("#985712"), "M1 4h6"),
    maximize: glyph(7, "0 0 7 7", 'fill="#0B650D"', "M1 1h4L1 5zM6 6H2l4-4z"),
  },
  windows: {
    close: glyph(10, "0 0 10 10", windowsLine, "M.5.5l9 9M9.5.5l-9 9"),
    minimize: glyph(10, "0 0 10 10", windowsLine, "M0 5.5h10"),
    maximize: glyph(10, "0 0 10 10", windowsLine, "M.5.5h9v9h-9z"),
  },
  linux: {
    close: glyph(11, "0 0 11 11", linuxLine, "M2 2l7 7M9 2L2 9"),
    minimize: glyph(11, "0 0 11 11", linuxLine, "M2 5.5h7"),
    maximize: glyph(
      11,
      "0 0 11 11",
      linuxLine,
      "M3 2h5a1 1 0 0 1 1 1v5a1 1 0 0 1-1 1H3a1 1 0 0 1-1-1V3a1 1 0 0 1 1-1z",
    ),
  },
};

/** Takes the place of "maximize" in a maximised window. */
export const restoreGlyphs: Record<ControlsLayout, string> = {
  mac: "",
  windows: glyph(
    10,
    "0 0 10 10",
    windowsLine,
    "M.5 2.5h7v7h-7zM2.5 2.5v-2h7v7h-2",
    " tv-window-controls-restore",
  ),
  linux: glyph(
    11,
    "0 0 11 11",
    linuxLine,
    "M2 4h5v5H2zM4 4V2h5v5H7",
    " tv-window-controls-restore",
  ),
};
