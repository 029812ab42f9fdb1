// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest";
import { PanelResizer, type ResizeOptions } from "./panel-resizer.ts";

const storageKey = "test";
const onCollapse = vi.fn();
const onPeerCollapse = vi.fn();
const onResizeEnd = vi.fn();

beforeEach(() => {
  localStorage.clear();
  // The callbacks are shared by the whole module, so their call counts must start from zero in
  // each test.
  vi.clearAllMocks();
});

/** A panel in a parent that is 1000 pixels wide. */
function openPanel(options: Partial<ResizeOptions> = {}) {
  const parent = document.createElement("div");
  // The resizer ignores its neighbour's limits when the parent measures 0, so the tests need a
  // real width here.
  Object.defineProperty(parent, "clientWidth", { value: 1000 });
  const outer = parent.appendChild(document.createElement("div"));
  const inner = outer.appendChild(document.createElement("div"));
  const resizer = new PanelResizer(outer, inner, {
    axis: "x",
    edge: "right",
    defaultSize: 240,
    minSize: 180,
    maxSize: 400,
    storageKey,
    collapsed: false,
    collapsedSize: 0,
    animated: true,
    onCollapse,
    onPeerCollapse,
    onResizeEnd,
    ...options,
  });
  // The first layout gives the elements their size; the constructor only reads and stores it.
  resizer.layout();
  const dragBy = (distance: number) => {
    resizer.beginResize();
    const result = resizer.resizeBy(distance);
    // Does nothing when `resizeBy` has already ended the drag, so a collapse commits no size.
    resizer.endResize();
    return result;
  };
  return { resizer, dragBy, width: () => outer.style.width, stored };
}

const stored = () => localStorage.getItem(`resizable-${storageKey}`);

// A stored 900 is kept although the largest size is 400, because limits apply only once a drag
// begins. Text that is no positive, finite number gives way to the default.
test.each([
  ["300", "300px"],
  ["900", "900px"],
  [null, "240px"],
  ["abc", "240px"],
  ["", "240px"],
  ["0", "240px"],
  ["-5", "240px"],
  ["Infinity", "240px"],
])("opens with the stored size %j as %s", (text, width) => {
  if (text !== null) localStorage.setItem(`resizable-${storageKey}`, text);
  const panel = openPanel();
  expect(panel.width()).toBe(width);
  // The constructor writes back the size it settled on, so unusable text is replaced at once.
  expect(`${panel.stored()}px`).toBe(width);
});

// Each drag starts from 240. In the last case 240 + 900 = 1140 is cut to 1000 - 380 = 620, what
// the neighbour leaves.
test.each<[string, Partial<ResizeOptions>, distance: number, width: string]>([
  ["grows with its right edge", {}, 50, "290px"],
  ["shrinks with its left edge", { edge: "left" }, 50, "190px"],
  ["keeps its largest size", {}, 500, "400px"],
  ["keeps its smallest size", {}, -200, "180px"],
  ["leaves room to its neighbour", { maxSize: Infinity, peerMinSize: 380 }, 900, "620px"],
])("%s", (_, options, distance, width) => {
  const panel = openPanel(options);
  panel.dragBy(distance);
  expect([panel.width(), `${panel.stored()}px`]).toEqual([width, width]);
});

test("comes back from a collapse with the size from before the drag", () => {
  const panel = openPanel({ collapseAt: 120 });
  panel.resizer.beginResize();
  panel.resizer.resizeBy(-60);
  expect(panel.width()).toBe("180px");
  // Distances count from the start of the drag, not from the last move: 240 - 150 = 90, which is
  // below 120.
  expect(panel.resizer.resizeBy(-150)).toBe("too small");
  panel.resizer.collapseUnderPointer();
  expect(onCollapse).toHaveBeenCalledTimes(1);
  // The drag was over at "too small", so this stores nothing and 240 survives, although 180 was
  // the last size shown.
  panel.resizer.endResize();
  expect([panel.width(), panel.stored()]).toEqual(["0px", "240"]);

  panel.resizer.options = { ...panel.resizer.options, collapsed: true };
  panel.resizer.layout();
  expect(panel.width()).toBe("0px");
  panel.resizer.options = { ...panel.resizer.options, collapsed: false };
  // Opening again takes the committed 240 in place of the 180 that the drag left behind.
  panel.resizer.layout();
  expect(panel.width()).toBe("240px");
});

test("closes after the drag when its owner closed it meanwhile", () => {
  const panel = openPanel();
  panel.resizer.beginResize();
  panel.resizer.options = { ...panel.resizer.options, collapsed: true };
  // A layout during a drag returns early, so the panel stays open under the pointer. `endResize`
  // commits 240 + 20 = 260 and then lays out again, which closes it.
  panel.resizer.layout();
  panel.resizer.resizeBy(20);
  panel.resizer.endResize();
  expect([panel.width(), panel.stored()]).toEqual(["0px", "260"]);
});

test("folds its neighbour and keeps its own size when it leaves too little room", () => {
  const panel = openPanel({ maxSize: Infinity, peerCollapseAt: 240 });
  // 240 + 520 = 760 leaves the neighbour exactly 240, which is not yet too little.
  expect(panel.dragBy(520)).toBe("resized");
  // One more pixel would leave 239, so the panel goes back to its starting 760 and the neighbour
  // is told to collapse.
  expect(panel.dragBy(1)).toBe("ended");
  expect([panel.width(), onPeerCollapse.mock.calls.length]).toEqual(["760px", 1]);
  // Once from `endResize` in the first drag, once from `resizeBy` in the second, whose `endResize`
  // finds no drag.
  expect(onResizeEnd).toHaveBeenCalledTimes(2);
});
