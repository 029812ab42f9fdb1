import { type Keyed, RowLayout } from "./row-layout.ts";
import type { Locator, ScrollSurface, Viewport } from "./scroll-surface.ts";

const overscanRows = 8;
/** More than a view of the shortest rows. */
const sparedRows = 40;
/** A sound goes on while its reader is no further away. */
const playedRows = 50;
/** So near the end, a reader has come back to it. */
const PIN_THRESHOLD_PX = 4;
/** The browser stops a scroll at the end that it knows, which in a growing list is a few frames old. */
const rememberedEnds = 4;
/** What is being read stands below the question on top. */
const readingLinePx = 128;

/** The rows to draw. `lead` is one further up that is drawn right before them, or -1. */
export interface RowRange {
  lead: number;
  first: number;
  last: number;
}

export interface ListShape<Row> {
  estimate(row: Row): number;
  leadOf(rows: readonly Row[], first: number): number;
  /** The key of the row in which a sound or film plays. */
  playedRow(): string | null | undefined;
  /** Where what is read together at the end begins: a question with its answer. */
  lastSectionOf(rows: readonly Row[]): number;
  /** The room below the last row, which must not push the beginning of the last section out of the view. */
  endPadding(viewportHeight: number, lastSectionHeight: number): number;
}

/** A point `inset` below the top of a row, which is kept `screenY` below the top of the view. */
interface Anchor {
  key: string;
  inset: number;
  screenY: number;
  /** Asked when the row's height changes. */
  locate?: Locator | null;
}

/**
 * The one writer of a list's scroll position. The view either follows the end, or stands where the
 * reader left it; the position is worked out from that anew after every change, and never corrected
 * by differences. Offsets count from the top of the first row.
 */
export class ScrollPosition<Row extends Keyed> {
  readonly layout: RowLayout<Row>;
  isFollowing = true;
  /** Rises whenever the reader goes up, or tries to. */
  upwardMoves = 0;
  viewport: Viewport = { scrollTop: 0, height: 0, width: 0, above: 0 };
  drawn: RowRange = { lead: -1, first: 0, last: -1 };

  /** Kept also while following, since that may end at any moment. */
  private anchor: Anchor | null = null;
  private needsAnchor = false;
  /** The anchor is a target, around which the rows are still being drawn. */
  private placing: "given" | "middle" | null = null;
  /** A pointer is down. */
  private isHeld = false;
  private isMoving = false;
  private hasLeftEnd = false;
  /** Where the box has gone is not the reader's doing: it is new, was hidden, or has just been told where to be. */
  private ignoresScroll = true;
  /** More rows will come above, so a gap there is better than a move when they do. */
  private isOpenAbove = false;
  private listHeight = 0;
  /** The last few that the list has had, this one included. */
  private recentHeights: number[] = [];
  /** A row in view is about to grow by itself. */
  private awaitsGrowth = false;
  /** How far a view that follows the end stays above it, as its last rows have grown by themselves. */
  private slack = 0;
  /** Text that is redrawn while it streams is shorter for a moment, which would shake the view. */
  private tallestTail = { key: "", height: 0 };
  /** What folds in the last section leaves no more room below it, which would lift what is being read. */
  private tallestSection = { key: "", height: 0 };
  private sectionStart = 0;

  constructor(
    private readonly surface: ScrollSurface,
    private readonly shape: ListShape<Row>,
  ) {
    this.layout = new RowLayout(shape.estimate);
  }

  /** The offset at the top of the view. */
  get viewTop(): number {
    const { anchor, layout } = this;
    if (anchor && !this.goesWithEnd) {
      return layout.offsetOf(layout.indexOf(anchor.key)) + anchor.inset - anchor.screenY;
    }
    return this.lastViewTop;
  }

  /** The row that is being read, and how far below the top of the view it begins. */
  get place(): { key: string; screenY: number } | null {
    const { anchor } = this;
    if (!anchor || this.isFollowing) return null;
    return { key: anchor.key, screenY: anchor.screenY - anchor.inset };
  }

  /** Answers which of the rows to draw. Touches no element; `update` is due once they are drawn. */
  draw(rows: readonly Row[], isOpenAbove: boolean): RowRange {
    this.isOpenAbove = isOpenAbove;
    const { drawn, layout } = this;
    const before = layout.rows;
    if (rows !== before) this.setRows(rows);
    let { first, last } = this.wantedRange();
    if (rows !== before) {
      // New rows may be shorter than their estimates, so those that they seem to push out stay for now.
      const formerFirst = layout.indexOf(before[drawn.first]?.key ?? "");
      const formerLast = layout.indexOf(before[drawn.last]?.key ?? "");
      if (isNear(formerFirst, first, sparedRows)) first = Math.min(first, formerFirst);
      if (isNear(formerLast, last, sparedRows)) last = Math.max(last, formerLast);
    }
    this.drawn = { lead: this.shape.leadOf(rows, first), first, last };
    return this.drawn;
  }

  /**
   * Due after anything that may have moved or resized something, and before that is painted. Answers
   * "redraw" when other rows have to be drawn, and the update be repeated.
   */
  update(): "hidden" | "redraw" | "settled" {
    const viewport = this.surface.viewport();
    if (!viewport) {
      this.ignoresScroll = true;
      return "hidden";
    }
    const moved = this.ignoresScroll ? 0 : this.readerMovement(viewport);
    this.ignoresScroll = false;
    this.setViewport(viewport);
    if (moved !== 0) this.takeMovement(moved);
    const hasGrown = this.measureRows();
    if (hasGrown && this.awaitsGrowth) this.takeGrowth();
    this.keepInBounds(moved !== 0);

    const wanted = this.wantedRange();
    const { lead, first, last } = this.drawn;
    this.write();
    if (wanted.lead !== lead || wanted.first !== first || wanted.last !== last) return "redraw";
    if (!this.anchor || (!this.awaitsGrowth && (this.goesWithEnd || this.needsAnchor))) {
      this.anchorAt(readingLinePx);
    }
    this.placing = null;
    this.noteSection();
    return "settled";
  }

  follow() {
    this.isFollowing = true;
    this.isHeld = this.isMoving = false;
    this.slack = 0;
    this.placing = null;
  }

  stand() {
    if (!this.isFollowing) return;
    this.isFollowing = this.hasLeftEnd = false;
    this.slack = 0;
    this.needsAnchor = true;
  }

  /** A wheel or a key is about to scroll. Following must end first, or it would undo the first step. */
  intendUpward() {
    this.upwardMoves++;
    if (this.viewport.scrollTop > 0) this.stand();
  }

  /** For a view that has stood at the end for a reason that is over. */
  followIfAtEnd() {
    if (Math.abs(this.lastViewTop - this.viewTop) <= PIN_THRESHOLD_PX) this.isFollowing = true;
  }

  /** Keeps a point of a row where it is on the screen. */
  keep(key: string, screenY: number, locate?: Locator) {
    if (this.layout.indexOf(key) < 0) return;
    this.stand();
    this.anchor = { key, screenY, locate, inset: locate?.() ?? 0 };
    this.needsAnchor = false;
    this.ignoresScroll = true;
  }

  /**
   * Due before something in view grows, as a picture that has come late: the reader's eyes are in the
   * middle of what there is to read, so that stays, and the end goes.
   */
  keepMiddle() {
    if (this.placing || this.isMoving) return;
    this.awaitsGrowth = true;
    const lastLine = Math.min(this.viewport.height, this.layout.totalHeight - this.viewTop);
    this.anchorAt((readingLinePx + lastLine) / 2);
  }

  /** Brings a point of a row to a place on the screen, as far as the ends of the list allow. */
  show(key: string, screenY: number, locate?: Locator) {
    if (this.layout.indexOf(key) < 0) return;
    this.keep(key, screenY, locate);
    this.placing = "given";
    this.isMoving = false;
  }

  /** The same for the middle of the view, whose height a hidden one does not know yet. */
  showInMiddle(key: string, locate: Locator) {
    this.show(key, this.viewport.height / 2, locate);
    this.placing &&= "middle";
  }

  /** Nothing follows while a pointer is down. */
  hold() {
    this.isHeld = true;
  }

  release() {
    this.isHeld = false;
  }

  /** The reader has not scrolled for a moment. */
  rest() {
    this.isMoving = false;
  }

  get goesWithEnd(): boolean {
    return this.isFollowing && !this.isHeld;
  }

  get lagsBehind(): boolean {
    return this.goesWithEnd && this.slack > 0;
  }

  /** Where the list ends, with the room below it. */
  private get end(): number {
    const { layout, tallestTail } = this;
    const surplus = Math.max(0, tallestTail.height - layout.heightOf(layout.rows.length - 1));
    const rowsEnd = layout.totalHeight + surplus;
    return rowsEnd + this.endPadding(rowsEnd);
  }

  private endPadding(rowsEnd: number): number {
    const { layout, sectionStart, shape, tallestSection, viewport } = this;
    const height = rowsEnd - layout.offsetOf(sectionStart);
    return shape.endPadding(viewport.height, Math.max(height, tallestSection.height));
  }

  private get lastViewTop(): number {
    const top = this.end - this.viewport.height - this.slack;
    return this.isOpenAbove ? top : Math.max(-this.viewport.above, top);
  }

  private wantedRange(): RowRange {
    const { layout, shape, viewTop } = this;
    let first = Math.max(0, layout.indexAt(viewTop) - overscanRows);
    const lastVisible = layout.indexAt(viewTop + this.viewport.height);
    let last = Math.min(layout.rows.length - 1, lastVisible + overscanRows);
    const played = layout.indexOf(shape.playedRow() ?? "");
    if (isNear(played, first, playedRows)) first = Math.min(first, played);
    if (isNear(played, last, playedRows)) last = Math.max(last, played);
    return { lead: shape.leadOf(layout.rows, first), first, last };
  }

  private setRows(rows: readonly Row[]) {
    const { anchor, layout } = this;
    const index = anchor ? layout.indexOf(anchor.key) : -1;
    const before = layout.rows;
    const neighbours = anchor && !this.goesWithEnd ? this.rowsOnScreenFrom(index) : [];
    layout.setRows(rows);
    this.sectionStart = Math.max(0, this.shape.lastSectionOf(rows));
    const sectionKey = rows[this.sectionStart]?.key ?? "";
    if (sectionKey !== this.tallestSection.key)
      this.tallestSection = { key: sectionKey, height: 0 };
    if (rows.at(-1)?.key !== this.tallestTail.key) {
      this.tallestTail = { key: "", height: 0 };
      this.slack = 0;
    }
    if (!anchor || layout.indexOf(anchor.key) >= 0) return;

    // The row that was being read is gone. What else was in view stays; failing that, the view goes
    // to the last row before it, such as the header that it has been folded into.
    const isLeft = ({ key }: Keyed) => layout.indexOf(key) >= 0;
    const earlier = before.slice(0, index).findLast(isLeft);
    this.anchor =
      neighbours.find(isLeft) ??
      (earlier ? { key: earlier.key, inset: 0, screenY: readingLinePx } : null);
    if (!this.anchor) this.follow();
  }

  private noteSection() {
    const { layout, sectionStart, tallestSection } = this;
    const height = layout.totalHeight - layout.offsetOf(sectionStart);
    tallestSection.height = Math.max(height, tallestSection.height);
  }

  private rowsOnScreenFrom(index: number): Anchor[] {
    const { layout, viewTop } = this;
    const last = layout.indexAt(viewTop + this.viewport.height);
    return layout.rows.slice(index, last + 1).map(({ key }, count) => {
      return { key, inset: 0, screenY: layout.offsetOf(index + count) - viewTop };
    });
  }

  /** A position that has dropped because there is less to scroll is no movement, nor is a bounce at an end. */
  private readerMovement({ scrollTop, height, above }: Viewport): number {
    const max = Math.max(0, above + this.listHeight - height);
    const clamped = (top: number) => Math.max(0, Math.min(top, max));
    const moved = clamped(scrollTop) - clamped(this.viewport.scrollTop);
    const isResized = height !== this.viewport.height || above !== this.viewport.above;
    return isResized && Math.abs(moved) <= 1 ? 0 : moved;
  }

  private setViewport(viewport: Viewport) {
    if (viewport.width !== this.viewport.width) {
      this.tallestTail.height = this.tallestSection.height = 0;
    }
    this.viewport = viewport;
  }

  private takeMovement(moved: number) {
    const { layout, viewport } = this;
    if (moved < 0) {
      this.upwardMoves++;
      this.stand();
    } else if (this.hasLeftEnd && this.hasComeToEnd(viewport.scrollTop)) {
      this.isFollowing = true;
    }
    this.isMoving = this.needsAnchor = true;
    this.awaitsGrowth = false;
    this.slack = Math.max(0, this.slack - Math.abs(moved));
    this.placing = null;
    if (!this.anchor) return;
    this.anchor.screenY -= moved;
    if (Math.abs(moved) < 2 * viewport.height) return;
    // After a leap, the rows between the anchor and the view must not count as they get measured.
    const { viewTop } = this;
    const index = layout.indexAt(viewTop);
    const { key } = layout.rows[index] as Row;
    this.anchor = { key, inset: 0, screenY: layout.offsetOf(index) - viewTop };
  }

  /** Answers whether a row has another height than before. */
  private measureRows(): boolean {
    const { anchor, layout } = this;
    let hasNews = false;
    for (const [key, height] of this.surface.rowHeights()) {
      const hasChanged = layout.setHeight(key, height);
      hasNews ||= hasChanged;
      if (key !== anchor?.key || !(hasChanged || this.placing)) continue;
      anchor.inset = anchor.locate?.() ?? Math.min(anchor.inset, height);
    }
    const height = layout.heightOf(layout.rows.length - 1);
    const isDrawn = this.drawn.last === layout.rows.length - 1;
    this.tallestTail = {
      key: layout.rows.at(-1)?.key ?? "",
      height: this.isFollowing && isDrawn ? Math.max(height, this.tallestTail.height) : 0,
    };
    return hasNews;
  }

  private takeGrowth() {
    const { anchor, layout } = this;
    this.awaitsGrowth = false;
    this.needsAnchor = true;
    if (!anchor || !this.goesWithEnd) return;
    const keptTop = layout.offsetOf(layout.indexOf(anchor.key)) + anchor.inset - anchor.screenY;
    this.slack = Math.max(0, this.slack + this.lastViewTop - keptTop);
  }

  private keepInBounds(hasMoved: boolean) {
    if (!this.anchor || this.goesWithEnd) return;
    if (this.placing === "middle") this.anchor.screenY = this.viewport.height / 2;
    const { viewTop } = this;
    const max = this.placing ? this.lastViewTop : Infinity;
    const min = this.isOpenAbove && !hasMoved ? -Infinity : -this.viewport.above;
    this.anchor.screenY += viewTop - Math.max(min, Math.min(viewTop, max));
  }

  /**
   * Writing the position cuts off a fling or the glide of a key, and fights a dragged scrollbar. So
   * while the reader moves, and is not about to meet the top, the rows are shifted in their list instead.
   */
  private write() {
    const { drawn, layout, surface, viewport, viewTop } = this;
    const exact = viewTop + viewport.above;
    const isFarDown = drawn.first > 0 && viewport.scrollTop > viewport.height;
    const mayWait = !this.goesWithEnd && (this.isMoving || this.isHeld) && isFarDown;
    const staysPut = mayWait || Math.abs(exact - viewport.scrollTop) < 1;
    const top = Math.max(0, staysPut ? viewport.scrollTop : Math.round(exact));
    const shift = top - exact;

    // A view that stands is not pulled up by what folds in it: the room below grows instead.
    const viewBottom = top > 0 ? top + viewport.height - viewport.above : 0;
    this.listHeight = Math.ceil(Math.max(this.end + shift, viewBottom) - 0.01);
    if (this.listHeight !== this.recentHeights.at(-1)) {
      this.recentHeights = [...this.recentHeights, this.listHeight].slice(-rememberedEnds);
    }
    const firstRowTop = layout.offsetOf(drawn.first) - layout.heightOf(drawn.lead) + shift;
    surface.layOut(this.listHeight, firstRowTop);
    if (top !== viewport.scrollTop) viewport.scrollTop = surface.scrollTo(top);
    if (this.distanceToEnd(top) > PIN_THRESHOLD_PX) this.hasLeftEnd = true;
  }

  /** An earlier end counts only while the present one is near. */
  private hasComeToEnd(scrollTop: number): boolean {
    const distance = this.distanceToEnd(scrollTop);
    if (distance <= PIN_THRESHOLD_PX) return true;
    const isStoppedBy = (height: number) => Math.abs(distance - (this.listHeight - height)) <= 1;
    return distance < this.viewport.height / 2 && this.recentHeights.some(isStoppedBy);
  }

  private distanceToEnd(scrollTop: number): number {
    return this.viewport.above + this.listHeight - this.viewport.height - scrollTop;
  }

  private anchorAt(lineY: number) {
    const { awaitsGrowth, layout, viewTop } = this;
    const line = viewTop + Math.min(lineY, this.viewport.height / 2);
    const index = layout.indexAt(line);
    const key = layout.rows[index]?.key;
    if (key === undefined) return;
    const rowTop = layout.offsetOf(index);
    const isMarked = awaitsGrowth || !this.goesWithEnd;
    const locate = isMarked ? this.surface.markText(key, line - rowTop) : null;
    const inset = locate?.() ?? 0;
    this.anchor = { key, inset, locate, screenY: rowTop + inset - viewTop };
    this.needsAnchor = false;
  }
}

function isNear(index: number, edge: number, rows: number): boolean {
  return index >= 0 && Math.abs(index - edge) <= rows;
}
