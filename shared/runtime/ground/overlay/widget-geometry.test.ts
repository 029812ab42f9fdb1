import { expect, test } from "vitest";
import type { PanelRect, WidgetPanel } from "../../../types/overlay.ts";
import { passiveHostRect, widgetFrameInHost, widgetHitRect } from "./widget-geometry.ts";

const window = { width: 800, height: 600 };

type Box = Omit<WidgetPanel, "id" | "kind">;
const grabStrip: Box = {
  x: 0,
  y: 40,
  width: 800,
  height: 560,
  hitTestInsets: { left: 390, right: 390 },
};
const hoverCard: Box = { x: 0, y: 76, width: 800, height: 240 };
const toasts: Box = { width: 396, height: 120 };
const messenger: Box = { width: 500, height: 750, hitTestInsets: { left: 28, top: 20 } };

const rect = (x: number, y: number, width: number, height: number): PanelRect => ({
  x,
  y,
  width,
  height,
});

test.each<[string, Box, PanelRect]>([
  ["a box with insets", grabStrip, rect(390, 40, 20, 560)],
  ["a solid box", hoverCard, rect(0, 76, 800, 240)],
  ["a box without a place", toasts, rect(404, 480, 396, 120)],
  ["a box that rises", { ...toasts, rise: 150 }, rect(404, 330, 396, 120)],
  ["a box higher than the window", messenger, rect(328, 20, 472, 580)],
  ["a box beyond the edge", { x: 700, y: 590, width: 300, height: 100 }, rect(500, 500, 300, 100)],
  ["a box with only a top", { y: 100, width: 200, height: 50 }, rect(0, 100, 200, 50)],
])("takes input within %s", (_, spec, expected) => {
  expect(widgetHitRect(spec, window)).toEqual(expected);
});

test.each<[string, Box[], PanelRect | null]>([
  ["nothing", [], null],
  ["the strip alone", [grabStrip], rect(390, 40, 20, 560)],
  // Together with the strip the host would reach up over the tab bar.
  ["the card beside the strip", [grabStrip, hoverCard], rect(0, 76, 800, 240)],
  [
    "a strip that is dragged",
    [{ ...grabStrip, hitTestInsets: {} }, hoverCard],
    rect(0, 40, 800, 560),
  ],
  ["toasts beside the messenger", [messenger, toasts], rect(404, 480, 396, 120)],
])("covers %s with the host", (_, boxes, expected) => {
  const panels = boxes.map((box) => ({
    spec: { ...box, id: "a", kind: "widget" } as WidgetPanel,
    rect: widgetHitRect(box, window),
  }));
  expect(passiveHostRect(panels)).toEqual(expected);
});

test("covers tooltips beside the strip, and draws a widget where the host leaves it out", () => {
  const tooltip = {
    spec: { id: "b", kind: "tooltip", anchor: rect(0, 0, 1, 1) } as const,
    rect: rect(10, 10, 50, 20),
  };
  const strip = {
    spec: { ...grabStrip, id: "a", kind: "widget" } as const,
    rect: widgetHitRect(grabStrip, window),
  };
  expect(passiveHostRect([tooltip, strip])).toEqual(rect(10, 10, 400, 590));
  expect(widgetFrameInHost(grabStrip, rect(0, 76, 800, 240), window)).toEqual({
    left: 390,
    top: -36,
    width: 20,
    height: 560,
  });
});
