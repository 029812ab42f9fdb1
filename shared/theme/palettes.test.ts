import { expect, test } from "vitest";
import { mapNeutralColor } from "./neutral-color.ts";
import { THEME_PALETTES } from "./palettes.ts";

test("derives the light colours from the dark ones", () => {
  expect(THEME_PALETTES.light).toMatchObject({
    "--bg-deep": "#ebebeb",
    "--card-bg-hover": "#cfcfcc",
    "--text-primary": "#131313",
    "--text-muted": "#626262",
    "--border-strong": "rgba(0, 0, 0, 0.22)",
    "--fill-hover": "rgba(0, 0, 0, 0.15)",
    "--glass-bg": "rgba(202, 202, 202, 0.85)",
    "--popover-bg": "rgb(222, 222, 219)",
    "--tovane-wallpaper-overlay-bg": "transparent",
    "--bg-main": "#e1e1e1",
  });
});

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
