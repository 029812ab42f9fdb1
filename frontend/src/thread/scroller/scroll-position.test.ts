/*
 * Runs `ScrollPosition` against a simulated scroll box, with no browser, and checks where rows end
 * up on the screen. `TestList` is both the surface that the position measures and writes to, and
 * the owner of the rows that it is asked to draw. A test changes the list inside `paint`, which
 * clamps the scroll as a box would, then alternates `draw` and `update` until no other rows are
 * wanted. Expectations are read from the drawn rows and their real heights, not from the layout's
 * own estimates.
 */
import { expect, test } from "vitest";
import { ScrollPosition } from "./scroll-position.ts";
import type { ScrollSurface } from "./scroll-surface.ts";

const above = 64;
const endPadding = 200;

/** A box that clamps and rounds as a browser's does, with rows of 50.3 px that are taken for 160. */
class TestList implements ScrollSurface {
  readonly position = new ScrollPosition<{ key: string }>(this, {
    estimate: () => 160,
    leadOf: () => -1,
    playedRow: () => this.played,
    lastSectionOf: (rows) => rows.findLastIndex(({ key }) => key.startsWith("question")),
    // Without a section the room stays at 200, so most expected places are plain sums. With one,
    // it shrinks from 300 to 80 as the section fills the view.
    endPadding: (height, sectionHeight) =>
      this.endsWithSection ? Math.max(80, Math.min(300, height - sectionHeight)) : endPadding,
  });
  endsWithSection = false;
  played = "";
  readonly heights = new Map<string, number>();
  rows = keyed("row", 200);
  height = 600;
  scrollTop = 0;
  /**
   * Counts only what the position writes itself; `scrollBy`, which plays the reader, goes past it.
   */
  writes = 0;
  drawn: string[] = [];
  private listHeight = 0;
  private firstRowTop = 0;

  constructor() {
    this.paint();
  }

  get toEnd() {
    return Math.max(0, above + this.listHeight - this.height) - this.scrollTop;
  }

  /** Makes a change, and does all that a frame does. */
  paint(change?: () => void) {
    change?.();
    // A box clamps its scroll as soon as its size changes, so this has to happen before the
    // position looks at it.
    this.moveTo(this.scrollTop);
    // Rows just drawn are measured at 50.3 instead of 160, which may bring further rows into the
    // view, hence the repetition.
    do {
      const { first, last } = this.position.draw(this.rows, false);
      this.drawn = this.rows.slice(first, last + 1).map(({ key }) => key);
    } while (this.position.update() === "redraw");
  }

  scrollBy(pixels: number) {
    this.paint(() => this.moveTo(this.scrollTop + pixels));
  }

  screenYOf(key: string) {
    const before = this.drawn.slice(0, this.drawn.indexOf(key));
    const inset = before.reduce((sum, other) => sum + this.heightOf(other), 0);
    // A row that is not drawn has no place. NaN fails every closeness check, so a lost row cannot
    // pass unnoticed.
    return this.drawn.includes(key)
      ? above + this.firstRowTop + inset - this.scrollTop
      : Number.NaN;
  }

  rowAt(screenY: number) {
    return this.drawn.findLast((key) => this.screenYOf(key) <= screenY) as string;
  }

  viewport() {
    const { scrollTop, height } = this;
    return height === 0 ? null : { scrollTop, height, width: 800, above };
  }

  rowHeights() {
    return this.drawn.map((key): [string, number] => [key, this.heightOf(key)]);
  }

  markText() {
    return null;
  }

  layOut(listHeight: number, firstRowTop: number) {
    Object.assign(this, { listHeight, firstRowTop });
    // A list that has become shorter pulls the scroll up with it, before any explicit write.
    this.moveTo(this.scrollTop);
  }

  scrollTo(top: number) {
    this.writes++;
    this.moveTo(top);
    return this.scrollTop;
  }

  private heightOf(key: string) {
    return this.heights.get(key) ?? 50.3;
  }

  private moveTo(top: number) {
    // A hidden box loses its scroll position, so it reads 0 when it is shown again.
    const max = this.height === 0 ? 0 : above + this.listHeight - this.height;
    this.scrollTop = Math.max(0, Math.min(Math.round(top), max));
  }
}

function keyed(name: string, count: number) {
  return Array.from({ length: count }, (_, index) => ({ key: `${name} ${index}` }));
}

/**
 * `rowAt(-60)` begins at -60 or higher and so ends by -9.7: it is wholly above the view, yet still
 * drawn as overscan.
 */
const changes: Record<string, (list: TestList) => unknown> = {
  "the last row grows": (list) => list.heights.set("row 199", 900),
  "a row above grows": (list) => list.heights.set(list.rowAt(-60), 400),
  "a row above shrinks": (list) => list.heights.set(list.rowAt(-60), 1),
  "a page arrives above": (list) =>
    Object.assign(list, { rows: [...keyed("old", 20), ...list.rows] }),
  "rows arrive below": (list) => Object.assign(list, { rows: [...list.rows, ...keyed("new", 30)] }),
  "rows leave above": (list) => Object.assign(list, { rows: list.rows.slice(100) }),
  "rows leave below": (list) => Object.assign(list, { rows: list.rows.slice(0, -3) }),
  "the view gets taller": (list) => Object.assign(list, { height: 900 }),
  "the view gets shorter": (list) => Object.assign(list, { height: 400 }),
  "the view is hidden meanwhile": (list) => {
    // A nested frame lets the position see the hidden state; the caller's own frame then shows the
    // box again.
    list.paint(() => Object.assign(list, { height: 0 }));
    list.height = 600;
  },
};

test.each(Object.entries(changes))("a view that follows shows the end when %s", (_, change) => {
  const list = new TestList();
  list.paint(() => change(list));
  list.paint(() => Object.assign(list, { rows: [...list.rows, { key: "last" }] }));
  expect(list.toEnd).toBeLessThanOrEqual(1);
  expect(list.screenYOf("last")).toBeCloseTo(list.height - endPadding - 50.3);
});

test.each(Object.entries(changes))("a view that stands does not move when %s", (_, change) => {
  const list = new TestList();
  list.scrollBy(-2);
  const read = list.rowAt(200);
  const screenY = list.screenYOf(read);
  // The scroll leaves the view counting as moving, when writes may be put off. The row must stay
  // put both then and once `rest` lets the write happen.
  for (const step of [() => change(list), () => list.position.rest()]) {
    list.paint(step);
    expect(list.screenYOf(read)).toBeCloseTo(screenY);
  }
});

test("the row of a sound stays drawn while it is near, and no longer", () => {
  const list = new TestList();
  list.paint(() => Object.assign(list, { played: "row 190" }));
  const isDrawnAfter = (pixels: number) => {
    list.scrollBy(pixels);
    return list.drawn.includes("row 190");
  };
  // Undrawn rows count 160 px, so 4000 px passes far fewer rows than the 80 it would at 50.3. The
  // last move exceeds the whole list and stops at the top.
  expect([-4000, 4000, -40_000].map(isDrawnAfter)).toEqual([true, true, false]);
  expect(list.drawn.length).toBeLessThan(40);
});

test("a reader gets to the top by even steps, and is hardly ever interrupted", () => {
  const list = new TestList();
  // The first frame has already written once, to reach the end.
  list.writes = 0;
  while (list.scrollTop > 0) {
    const read = list.rowAt(0);
    const expected = list.screenYOf(read) + Math.min(list.scrollTop, 500);
    list.scrollBy(-500);
    expect(list.screenYOf(read)).toBeCloseTo(expected);
  }
  expect(list.screenYOf("row 0")).toBeCloseTo(above, 0);
  expect(list.writes).toBeLessThanOrEqual(2);
});

// Going up by 1 is enough to stop following. Coming back counts only after having been more than 4
// px away: -3 and 3 never were, -30 and 25 stop 5 px short, and -30 and 26 stop at exactly 4.
test.each([
  { moves: [-1], follows: false },
  { moves: [-3, 3], follows: false },
  { moves: [-30, 25], follows: false },
  { moves: [-30, 26], follows: true },
  { moves: [-5000, 50_000], follows: true },
])("after moves of $moves, following is $follows", ({ moves, follows }) => {
  const list = new TestList();
  for (const pixels of moves) list.scrollBy(pixels);
  list.paint(() => list.heights.set("row 199", 300));
  expect(list.toEnd <= 1).toBe(follows);
});

test("nothing follows while a pointer is down", () => {
  const list = new TestList();
  const screenY = list.screenYOf("row 199");
  list.position.hold();
  list.paint(() => list.heights.set("row 199", 300));
  expect(list.screenYOf("row 199")).toBeCloseTo(screenY);
  list.paint(() => list.position.release());
  expect(list.toEnd).toBeLessThanOrEqual(1);
});

test.each([0, -3])(
  "a picture that comes late after a move of %s leaves the text in place",
  (move) => {
    const list = new TestList();
    if (move) list.scrollBy(move);
    // After a move, `keepMiddle` does nothing until the view rests.
    list.position.rest();
    for (const [picture, isBelow] of [
      [list.rowAt(130), false],
      ["row 199", true],
    ] as const) {
      // At the end, the rows stop 400 px down, so the kept line is (128 + 400) / 2 = 264. The text
      // checked lies on the other side of the picture.
      const read = list.rowAt(isBelow ? 200 : 300);
      const screenY = list.screenYOf(read);
      list.paint(() => list.position.keepMiddle());
      list.paint(() => list.heights.set(picture, 400));
      expect(list.screenYOf(read)).toBeCloseTo(screenY, 0);
    }
    // Only a view that still follows lags; one that stands has no slack. A new last row then
    // clears it.
    expect(list.position.lagsBehind).toBe(move === 0);
    list.paint(() => Object.assign(list, { rows: [...list.rows, { key: "last" }] }));
    expect(list.position.lagsBehind).toBe(false);
    expect(list.toEnd <= 1).toBe(move === 0);
  },
);

test("a last row that shrinks does not shake the view, and leaves no room once another follows", () => {
  const list = new TestList();
  list.paint(() => list.heights.set("row 199", 300));
  const screenY = list.screenYOf("row 199");
  list.paint(() => list.heights.set("row 199", 100));
  expect(list.screenYOf("row 199")).toBeCloseTo(screenY);
  list.paint(() => Object.assign(list, { rows: [...list.rows, { key: "last" }] }));
  // The 200 px kept for the shrunken row are dropped when the last key changes.
  expect(list.screenYOf("row 199")).toBeCloseTo(600 - endPadding - 50.3 - 100);
});

test("the last question and its answer are in view while they fit, and folding does not lift them", () => {
  const list = new TestList();
  list.endsWithSection = true;
  list.paint(() => Object.assign(list, { rows: [...list.rows, { key: "question" }] }));
  expect(list.screenYOf("question")).toBeCloseTo(600 - 300 - 50.3);
  list.paint(() => Object.assign(list, { rows: [...list.rows, { key: "work" }, { key: "text" }] }));
  // With work at 300 the section is 400.6 and the room 199.4, together exactly 600. At 500 it is
  // 600.6, the room stops at 80, and the question goes 80.6 above the top.
  for (const [height, questionY] of [
    [300, 0],
    [400, 0],
    [500, 600 - 80 - 50.3 - 500 - 50.3],
  ] as const) {
    list.paint(() => list.heights.set("work", height));
    expect(list.screenYOf("question")).toBeCloseTo(questionY, 0);
  }
  const textY = list.screenYOf("text");
  list.paint(() => list.heights.set("work", 20));
  // The room is reckoned from the tallest the section has been, so it stays 80. Reckoned anew it
  // would be 300 and lift the text by 220.
  expect(list.screenYOf("text")).toBeCloseTo(textY, 0);
});

test("when the rows being read are folded away, the view goes to their header", () => {
  const list = new TestList();
  list.paint(() => list.position.show("row 100", 0));
  // Rows 51 to 150 go, and with them all that was in view, so row 50 is the nearest one left above
  // and lands on the reading line.
  list.paint(() => Object.assign(list, { rows: list.rows.toSpliced(51, 100) }));
  expect(list.screenYOf("row 50")).toBeCloseTo(128);
});

test.each([
  ["row 100", 300 - 25],
  ["row 0", above],
  ["row 199", 600 - endPadding - 50.3],
])("%s goes as near to the middle as the ends allow", (key, screenY) => {
  const list = new TestList();
  list.paint(() => list.position.showInMiddle(key, () => 25));
  expect(list.screenYOf(key)).toBeCloseTo(screenY);
});

test("a scroll that the browser stops at the end of a frame ago has come back to the end", () => {
  const list = new TestList();
  list.scrollBy(-100);
  // Read before the growth, so the scroll below stops at the former end, 42 px short of the new
  // one. That is beyond the 4 px threshold and counts only because recent list heights are
  // remembered.
  const { toEnd } = list;
  list.paint(() => list.heights.set("row 199", 92.3));
  list.scrollBy(toEnd);
  expect(list.toEnd).toBeLessThanOrEqual(1);
});
