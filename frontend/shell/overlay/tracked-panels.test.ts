/*
 * Checks, in a window of 800 by 600, which room the open panels get together, where they take the
 * pointer, and what size a tooltip is expected to have. The helper feeds specs to a fresh tracker
 * and returns closures that place the panels anew at each call, so a test can measure or update a
 * panel and then ask again.
 */
import { expect, test } from "vitest";
import type { PanelSpec, TooltipPanel, WidgetPanel } from "#shared/types/overlay.ts";
import { estimateTooltipSize } from "./tooltip-size.ts";
import { TrackedPanels } from "./tracked-panels.ts";

const windowSize = { width: 800, height: 600 };
const strip: WidgetPanel = {
  ...{ id: "strip", kind: "widget", x: 0, y: 40, width: 800, height: 560 },
  hitTestInsets: { left: 390, right: 390 },
};
const toast: WidgetPanel = { id: "toast", kind: "widget", width: 396, height: 120 };
const card: WidgetPanel = { id: "card", kind: "widget", x: 0, y: 76, width: 800, height: 240 };
const messenger: WidgetPanel = {
  ...{ id: "messenger", kind: "widget", width: 500, height: 750 },
  hitTestInsets: { left: 28, top: 20 },
};
const tooltip: TooltipPanel = {
  ...{ id: "tip", kind: "tooltip", text: "sixteen letters!" },
  anchor: { x: 120, y: 80, width: 40, height: 24 },
  side: "bottom",
};
const findBar: PanelSpec = {
  ...{ id: "find", kind: "popover", anchor: { x: 440, y: 80, width: 360, height: 1 } },
  hostBounds: { x: 440, y: 87, width: 360, height: 36 },
};

function place(...specs: PanelSpec[]) {
  const panels = new TrackedPanels();
  for (const spec of specs) panels.add(spec);
  // The lists follow the order in which a rectangle's keys were set, so the expectations need x,
  // y, width, height in that order. No place at all gives an empty list.
  const bounds = () => Object.values(panels.placeIn(windowSize)?.bounds ?? {});
  const takesPointer = () => panels.placeIn(windowSize)?.takesPointer?.map(Object.values);
  return { panels, bounds, takesPointer };
}

// The tooltip's 16 letters are estimated at 119 by 26. Its view is 64 wider and 56 higher, and
// centred on the middle of the trigger at x 140, hence 49 and 183.
test.each<[string, PanelSpec[], number[]]>([
  ["a dialog", [toast, { id: "a", kind: "modal" }], [0, 0, 800, 600]],
  ["the strip of the divider", [strip], [390, 40, 20, 560]],
  ["a card, without the strip", [strip, card], [0, 76, 800, 240]],
  ["a find bar", [findBar], [440, 87, 360, 36]],
  ["a tooltip that is not measured yet", [tooltip], [49, 94, 183, 82]],
  ["nothing", [], []],
])("the view has room for %s", (_name, specs, expected) => {
  expect(place(...specs).bounds()).toEqual(expected);
});

test("between the panels the pointer reaches what lies beneath", () => {
  const { panels, bounds, takesPointer } = place(findBar, toast);
  // The toast lies at 404, 480 and the find bar at 440, 87, so the view spans 404 to 800 and 87 to
  // 600.
  expect(bounds()).toEqual([404, 87, 396, 513]);
  expect(takesPointer()).toEqual([
    [36, 0, 360, 36],
    [0, 393, 396, 120],
  ]);
  panels.measure("toast", { width: 300, height: 80 });
  // The smaller toast starts at 500, 520, and the find bar now sets the left edge at 440: 500 -
  // 440 is 60, and 520 - 87 is 433.
  expect(takesPointer()?.[1]).toEqual([60, 433, 300, 80]);
});

test("a tooltip takes no pointer, and beside another panel none from its trigger", () => {
  expect(place(tooltip).takesPointer()).toEqual([]);
  const { takesPointer } = place(tooltip, toast);
  const { x, y } = tooltip.anchor;
  // Adding the view's corner, 49 and 94, brings each area back to window coordinates. The point
  // tried lies near the trigger's lower left corner, where the tooltip's room, from y 94, overlaps
  // the trigger, which ends at 104.
  const isTaken = takesPointer()?.some(
    ([left = 0, top = 0, width = 0, height = 0]) =>
      x + 1 >= left + 49 &&
      x + 1 < left + 49 + width &&
      y + 23 >= top + 94 &&
      y < top + 94 + height,
  );
  expect(isTaken).toBe(false);
});

test("a widget that tells what it fills takes the pointer there alone, and stays beside a toast", () => {
  const { panels, bounds, takesPointer } = place(messenger, toast);
  // The offset makes this the drawn part only; without one, the widget's own size would change.
  panels.measure("messenger", { x: 72, y: 100, width: 376, height: 400 });
  expect(bounds()).toEqual([328, 20, 472, 580]);
  expect(takesPointer()?.[0]).toEqual([72, 100, 376, 400]);
});

test("a tooltip that was measured keeps its size when it moves", () => {
  const { panels, bounds } = place(tooltip);
  panels.measure("tip", { width: 119.2, height: 24 });
  expect(bounds()).toEqual([48, 94, 184, 80]);
  // A patch keeps the measured size, while a second add of the same id would drop it.
  panels.update({ id: "tip", kind: "tooltip", anchor: { ...tooltip.anchor, x: 220 } });
  expect(bounds()).toEqual([148, 94, 184, 80]);
  // The kind differs from the tracked one, so the whole patch is ignored; a menu would have
  // counted as interactive.
  panels.update({ id: "tip", kind: "menu", anchor: tooltip.anchor });
  expect(panels.hasInteractive).toBe(false);
});

test.each<[string, Partial<TooltipPanel>, [width: number, height: number]]>([
  ["a word with its keys", { text: "Archive", shortcut: "⌘E" }, [95, 26]],
  ["a paragraph", { text: "x".repeat(120) }, [360, 58]],
  ["a title", { text: undefined, contentProps: { title: "Nine char" } }, [180, 24]],
  [
    "a tab with a picture",
    {
      contentProps: { title: "x".repeat(31), subtitle: "a", meta: "b", snapshotUri: "data:" },
    },
    [240, 218],
  ],
])("expects a size of %s", (_name, fields, [width, height]) => {
  const contentKey = fields.contentProps ? ("tab-hover-card" as const) : undefined;
  expect(estimateTooltipSize({ ...tooltip, contentKey, ...fields })).toEqual({ width, height });
});
