/*
 * Checks how colour text is read, using a table of inputs, and then the toolbar colours derived
 * from it. A null in the table means the text must be refused, so malformed numbers and
 * unsupported syntaxes are covered beside valid ones.
 */
import { expect, test } from "vitest";
import { parseCssColor } from "./css-color.ts";
import { browserToolbarPalette } from "./toolbar-palette.ts";

test.each<[unknown, [r: number, g: number, b: number, a: number] | null]>([
  ["#fff", [255, 255, 255, 1]],
  [" White ", [255, 255, 255, 1]],
  ["#20212480", [32, 33, 36, 128 / 255]],
  ["#abcde", null],
  ["#ggg", null],
  ["rgb(300, 0, 12.6)", [255, 0, 13, 1]],
  ["rgba(255,255,255,.5)", [255, 255, 255, 0.5]],
  ["rgb(1 2 3 / 2)", [1, 2, 3, 1]],
  ["rgb(10%, 0%, 0%)", null],
  ["rgb(1.2.3, 0, 0)", null],
  ["hsl(120deg 100% 25%)", [0, 128, 0, 1]],
  ["hsl(-0.25turn, 100%, 50%, 50%)", [128, 0, 255, 0.5]],
  ["hsl(0 0% 50%)", [128, 128, 128, 1]],
  ["hsl(120 1 0.25)", null],
  ["color(srgb 1 0.5 0%)", [255, 128, 0, 1]],
  ["color(display-p3 200 0 0 / 50%)", [200, 0, 0, 0.5]],
  ["color(rec2020 1 0 0)", null],
  ["oklab(62.8% 0.22486 0.12585)", [255, 0, 0, 1]],
  ["oklab(1 % 0)", null],
  ["transparent", null],
  ["rebeccapurple", null],
  ["", null],
  [undefined, null],
])("reads the colour %j", (text, expected) => {
  const color = parseCssColor(text);
  // The guard passes a null result on as null, so one matcher serves refused and accepted colours.
  expect(color && [color.r, color.g, color.b, color.a]).toEqual(expected);
});

test("writes dark on light toolbars, and light on dark ones", () => {
  const light = browserToolbarPalette("white", false);
  expect(light?.mode).toBe("light");
  // The omnibox is white moved 9% towards black: 255 × 0.91 = 232.05, rounded to 232.
  expect(light?.vars).toMatchObject({
    "--browser-toolbar-fg": "rgb(27 31 36)",
    "--browser-toolbar-muted": "rgba(27, 31, 36, 0.740)",
    "--browser-omnibox-bg": "rgba(232, 232, 232, 0.970)",
  });
  // Half of white over the backdrop 32, 33, 36 gives 143.5, 144 and 145.5, which counts as dark
  // although the page named white.
  const dark = browserToolbarPalette("rgba(255, 255, 255, 0.5)", false);
  expect(dark?.mode).toBe("dark");
  expect(dark?.vars["--browser-toolbar-bg"]).toBe("rgb(144 144 146)");
  expect(browserToolbarPalette("white", true)).toBeNull();
});
