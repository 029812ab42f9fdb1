/*
 * Checks the palettes and the colour mapping beneath them. Samples of the light palette pin the
 * results of each way to derive a colour, and the contrast of texts on grounds is reckoned from
 * `luminance` for both themes. The last tests call `mapNeutralColor` with a mapping that changes
 * nothing, so that only its reading and writing of forms shows.
 */
import { expect, test } from "vitest";
import { luminance } from "./luminance.ts";
import { mapNeutralColor } from "./neutral-color.ts";
import { THEME_PALETTES, type ThemePalette } from "./palettes.ts";

test("derives the light colours from the dark ones", () => {
  expect(THEME_PALETTES.light).toMatchObject({
    "--bg-deep": "#ebebeb",
    "--card-bg-hover": "#cfcfcc",
    "--text-primary": "#131313",
    "--text-muted": "#575757",
    "--border-strong": "rgba(0, 0, 0, 0.22)",
    "--fill-hover": "rgba(0, 0, 0, 0.15)",
    "--glass-bg": "rgba(202, 202, 202, 0.85)",
    "--popover-bg": "rgb(222, 222, 219)",
    "--tovane-wallpaper-overlay-bg": "transparent",
    "--bg-main": "#e1e1e1",
  });
});

/** How an `#rrggbb` or opaque `rgb()` colour stands out from another one, from 1 to 21. */
function contrast(one: string, other: string): number {
  // An alpha would be ignored here, as only the first three numbers are read; the grounds below
  // must therefore be opaque.
  const lightness = [one, other].map((color) => {
    const [red = 0, green = 0, blue = 0] = color.startsWith("#")
      ? (color.match(/\w\w/g) ?? []).map((pair) => Number.parseInt(pair, 16))
      : (color.match(/\d+/g) ?? []).map(Number);
    // The 0.05 keeps black from dividing by zero and sets the upper end: white on black gives 1.05
    // / 0.05 = 21.
    return luminance(red, green, blue) + 0.05;
  });
  return Math.max(...lightness) / Math.min(...lightness);
}

test.each(["dark", "light"] as const)(
  "has readable text on all grounds of the %s theme",
  (theme) => {
    const palette = THEME_PALETTES[theme];
    const valuesOf = (names: string) =>
      names.split(" ").map((name) => [name, palette[`--${name}` as keyof ThemePalette]] as const);
    const texts = valuesOf(
      "text-primary text-secondary text-muted text-sidebar-muted blue cyan purple orange success warning error",
    );
    const grounds = valuesOf(
      "bg-deep bg-sidebar bg-main bg-primary bg-elevated card-bg popover-bg modal-bg",
    );
    // Collects the failing pairs instead of stopping at the first, so that the message names each
    // text and its ground.
    const unreadable = texts.flatMap(([text, color]) =>
      grounds
        .filter(([, ground]) => contrast(color, ground) < 4.5)
        .map(([ground]) => `${text} on ${ground}`),
    );
    expect(unreadable).toEqual([]);
  },
);

test.each([
  ["#ABC", "#aabbcc"],
  ["rgba(1,2,3)", "rgb(1, 2, 3)"],
  ["RGB( 10 , 20 , 30 , .5 )", "rgba(10, 20, 30, .5)"],
])("reads the colour %s", (color, same) => {
  expect(mapNeutralColor(color, (channel) => channel)).toBe(same);
});

test.each(["red", "#12345678", "rgb(10%, 0, 0)"])("refuses the colour %s", (color) => {
  expect(() => mapNeutralColor(color, (channel) => channel)).toThrow(
    `Unsupported neutral color format: ${color}`,
  );
});
