/*
 * Checks where a tooltip lands for each side and alignment, and that an offset view shifts the
 * result by the view's origin while the place in the window stays the same.
 */
import { expect, test } from "vitest";
import type { TooltipPanel } from "../../../types/overlay.ts";
import { placeTooltip } from "./tooltip-geometry.ts";

const window = { x: 0, y: 0, width: 800, height: 600 };
const anchor = { x: 400, y: 300, width: 40, height: 20 };

test.each<[string, Partial<TooltipPanel>, [left: number, top: number]]>([
  ["above the middle", {}, [370, 264]],
  ["below the start", { side: "bottom", align: "start" }, [400, 326]],
  ["left of the middle", { side: "left", sideOffset: 10 }, [290, 295]],
  ["right of the end", { side: "right", align: "end" }, [446, 290]],
  // Its shadow stays in the window, too.
  ["in the corner", { anchor: { ...anchor, x: 0, y: 0 } }, [32, 40]],
])("places a tooltip %s", (_, spec, [left, top]) => {
  const tooltip: TooltipPanel = { id: "a", kind: "tooltip", anchor, ...spec };
  // The width is rounded up to 100: centred above, left is 400 + (40 - 100) / 2 = 370 and top is
  // 300 - 30 - 6 = 264.
  const size = { width: 99.2, height: 30 };
  expect(placeTooltip(tooltip, size, { view: window, window })).toEqual({ left, top });
  const view = { x: 100, y: 50, width: 300, height: 200 };
  expect(placeTooltip(tooltip, size, { view, window })).toEqual({
    left: left - 100,
    top: top - 50,
  });
});
