/*
 * Checks the sizing of a preview frame and the arithmetic of its page scroller as pure functions,
 * with no DOM. A table merges each case's measures over one shared window and compares only the
 * fields that the case names. The last test covers the gap between stacked pages and the choice of
 * the page in the middle.
 */
import { expect, test } from "vitest";
import { pageIndexAtScroll, previewFrameLayout, previewGutterGap } from "./preview-layout.ts";

const page = (top: number, width = 1280, height = 720) => ({ top, width, height });
const deck = [page(0), page(720), page(1440), page(2160)];
/**
 * With the default fraction of 0.7, this window caps a frame at 700 pixels. The narrow case stops
 * sooner, at 400 * 1.25 = 500.
 */
const window1000 = { viewportHeight: 1000, pageIndex: 0, pages: null };

test.each([
  ["a long page", { containerWidth: 800, docHeight: 3000 }, { height: 700, scrollable: true }],
  ["a narrow one", { containerWidth: 400, docHeight: 3000 }, { height: 500, scrollable: true }],
  ["a note", { containerWidth: 800, docHeight: 300 }, { height: 300, scrollable: false }],
  [
    "a note in a pane",
    { containerWidth: 800, containerHeight: 600.4, docHeight: 300 },
    { height: 600, scrollable: false },
  ],
  ["what has not reported", { containerWidth: 800, docHeight: 0 }, { mode: "unmeasured" }],
  [
    "a slide",
    { containerWidth: 640, docHeight: 2880, pages: deck, pageIndex: 9 },
    { scale: 0.5, stageHeight: 360, pageIndex: 3, pageTop: 2160, scrollable: false, stackPad: 0 },
  ],
  [
    "a stack of slides",
    { containerWidth: 640, containerHeight: 500, docHeight: 2880, pages: deck },
    { scale: 0.46875, stageHeight: 500, offsetX: 20, scrollable: true, stackPad: 20 },
  ],
  [
    "one page in a pane",
    { containerWidth: 640, containerHeight: 500, docHeight: 720, pages: [page(0, 0)] },
    { scale: 0.5, logicalWidth: 1280, offsetX: 0, stackPad: 0 },
  ],
])("sizes %s", (_, measures, layout) => {
  expect(previewFrameLayout({ ...window1000, ...measures })).toMatchObject(layout);
});

test("keeps the padding of a stack between its pages, and knows the one in the middle", () => {
  // Padding is not scaled but page gaps are, so 20 / 0.46875 document pixels show as 20 on the
  // screen.
  expect(previewGutterGap(20, 0.46875)).toBeCloseTo(42.67, 2);
  // Scrolled to 200, the middle is (200 - 20 + 250) / 0.5 = 860, past the second page's top at
  // 720.
  expect([0, 200, 5000].map((top) => pageIndexAtScroll(top, 500, deck, 0.5, 20))).toEqual([
    0, 1, 3,
  ]);
});
