import { reaction } from "mobx";
import { flushSync } from "react-dom";
import type {
  RenderBlock,
  RenderBlockKind,
} from "#shared/runtime/conversation/thread/display/blocks/render-block.ts";
import type { OpenTarget } from "#shared/runtime/conversation/thread/history/open-target.ts";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import { type Disposer, Disposers } from "#shared/runtime/ground/stores/disposers.ts";
import { ListElements } from "./list-elements.ts";
import { OlderHistory } from "./older-history.ts";
import { onPlainClick } from "./plain-clicks.ts";
import { fields, watchReader } from "./reader-input.ts";
import { type RowRange, ScrollPosition } from "./scroll-position.ts";
import { questionAbove, startOfLastSection } from "./sections.ts";
import { locateMatch, locateMiddle, whenMatchIsDrawn } from "./targets.ts";

/** The room above a question that stays on top, and below the end of the list. */
export const edgeInsetPx = 16;

const heightEstimates: Record<RenderBlockKind, number> = {
  user: 72,
  system: 40,
  "assistant-segment": 160,
  "assistant-empty": 48,
  "container-header": 44,
};

/** Rows of an older page that are drawn within this time fade in. */
const freshForMs = 500;
const fadeMs = 280;

/** Nobody reads sooner, so what is late until then moves the view to the end. */
const readingAfterMs = 1000;

/** Ties the scroll position of a transcript to its elements and to its thread. */
export class TranscriptList {
  readonly elements = new ListElements(() => this.updateNow());
  private readonly position: ScrollPosition<RenderBlock>;
  private readonly olderHistory: OlderHistory;
  /** The view has yet to go to a target, and must not show or load anything else meanwhile. */
  private isSeeking = false;
  private fresh = { count: 0, until: 0 };
  private isAttached = false;

  constructor(
    private readonly thread: Thread,
    /** Has the view call `draw` again. */
    private readonly redraw: () => void,
  ) {
    const { scroll } = thread.display;
    this.position = new ScrollPosition<RenderBlock>(this.elements, {
      estimate: ({ kind }) => heightEstimates[kind],
      leadOf: questionAbove,
      playedRow: () => scroll.playing && this.elements.rowAround(scroll.playing)?.[0],
      lastSectionOf: (rows) => startOfLastSection(rows, thread.display.blocks.streamingIds),
      endPadding: (height, lastSectionHeight) =>
        scroll.readingPadFor(height, lastSectionHeight + 2 * edgeInsetPx) +
        scroll.composerClearancePx +
        edgeInsetPx,
    });
    this.olderHistory = new OlderHistory(thread, this.position);
  }

  attach(box: HTMLElement): Disposer {
    const { elements, position } = this;
    const { composer, display } = this.thread;
    const { blocks, scroll } = display;
    const disposers = new Disposers();
    const on = <Value>(read: () => Value, effect: (value: Value) => void = () => {}) => {
      const stop = reaction(read, (value) => {
        effect(value);
        this.redraw();
      });
      disposers.add(stop);
    };

    elements.box = box;
    this.isAttached = true;
    const attachedAt = performance.now();
    const keepMiddle = () => {
      const goesOn = position.goesWithEnd && blocks.streamingIds.length > 0;
      if (!goesOn && performance.now() - attachedAt > readingAfterMs) position.keepMiddle();
    };
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    for (const type of ["load", "loadedmetadata"]) box.addEventListener(type, keepMiddle, options);
    const notePlayer = ({ target }: Event) => {
      scroll.player = target as HTMLMediaElement;
    };
    box.addEventListener("play", notePlayer, options);
    disposers.add(() => listening.abort());
    if (scroll.place) position.show(scroll.place.key, scroll.place.screenY);
    disposers.add(
      elements.watch(box),
      watchReader(
        box,
        elements,
        position,
        () => this.updateNow(),
        () => void this.showStart(),
      ),
      onPlainClick(box, `[data-message-id], form, ${fields}`, () => {
        if (display.isInMode) composer.closeEdits();
      }),
    );
    on(
      () => scroll.pinToLatestNonce,
      () => {
        position.follow();
        blocks.heldOpenIds = blocks.streamingIds;
      },
    );
    disposers.add(
      reaction(
        () => blocks.streamingIds,
        () => this.foldFinishedWork(),
        { fireImmediately: true },
      ),
    );
    on(
      () => scroll.followUnpinned,
      (isUnpinned) => isUnpinned && position.stand(),
    );
    on(
      () => composer.editingMessageId,
      (messageId) => (messageId ? this.keepEditInPlace(messageId) : position.followIfAtEnd()),
    );
    on(
      () => scroll.activityReveal,
      (reveal) => reveal && this.showEndOfWork(reveal.messageId),
    );
    on(() => scroll.composerClearancePx);
    on(() => display.loadingOlder);

    return () => {
      this.isAttached = false;
      disposers.dispose();
      scroll.leave(position.place);
    };
  }

  draw(blocks: readonly RenderBlock[], hasMoreAbove: boolean): RowRange {
    const { layout } = this.position;
    const formerTop = layout.rows[0];
    const range = this.position.draw(blocks, hasMoreAbove);
    const count = formerTop ? layout.indexOf(formerTop.key) : 0;
    if (count > 0) this.fresh = { count, until: performance.now() + freshForMs };
    return range;
  }

  watchRow(key: string, row: HTMLElement): Disposer {
    const { count, until } = this.fresh;
    if (performance.now() < until && this.position.layout.indexOf(key) < count) {
      row.animate({ opacity: [0, 1] }, fadeMs);
    }
    return this.elements.watchRow(key, row);
  }

  /** Due after every drawing; React draws again before the frame is painted. */
  update() {
    const outcome = this.position.update();
    if (outcome === "redraw") this.redraw();
    if (outcome === "settled") this.report();
  }

  /**
   * Loads a message and puts it into the middle, or the active match of a search in it. `onDone` is
   * also called when there is no such message. Answers a function that calls it off.
   */
  seek(target: OpenTarget & { messageId: string }, isMatch: boolean, onDone: () => void): Disposer {
    const { blocks } = this.thread.display;
    const disposers = new Disposers();
    let isCalledOff = false;
    this.isSeeking = true;
    const resolving =
      isMatch || target.segmentId
        ? blocks.resolveFindRenderBlockIndex(target)
        : blocks.resolveRenderBlockIndex(target.messageId);

    const arrive = (index: number) => {
      if (isCalledOff) return;
      const key = blocks.visibleRenderBlocks[index]?.key;
      flushSync(this.redraw);
      const { place } = target;
      if (place && this.position.layout.indexOf(place.key) >= 0) {
        this.position.show(place.key, place.screenY);
      } else if (key) disposers.add(this.centre(key, isMatch));
      this.isSeeking = false;
      this.updateNow();
      onDone();
    };
    resolving.then(arrive, () => arrive(-1));
    return () => {
      isCalledOff = true;
      this.isSeeking = false;
      disposers.dispose();
      this.redraw();
    };
  }

  private updateNow() {
    if (!this.isAttached) return;
    const outcome = this.position.update();
    if (outcome === "redraw") flushSync(this.redraw);
    if (outcome === "settled") this.report();
  }

  private report() {
    const { layout, isFollowing, lagsBehind, viewport, viewTop } = this.position;
    const { scroll } = this.thread.display;
    scroll.applyMetrics({
      isFollowing,
      lagsBehind,
      viewportHeight: viewport.height,
      rowsHeight: layout.totalHeight,
      offsetY: viewTop,
    });
    if (this.isSeeking || layout.rows.length === 0) return;
    scroll.markRevealReady();
    this.olderHistory.loadWhatIsNear();
  }

  private centre(key: string, isMatch: boolean): Disposer | null {
    const { elements, position } = this;
    const middle = locateMiddle(elements, key);
    const locate = isMatch ? () => locateMatch(elements, key) ?? middle() : middle;
    const show = () => {
      position.showInMiddle(key, locate);
      this.updateNow();
    };
    show();
    const row = elements.rows.get(key);
    return isMatch && row ? whenMatchIsDrawn(row, show) : null;
  }

  /** The first message may have to be loaded. A reader who goes elsewhere meanwhile is let go. */
  private async showStart() {
    const { display, history } = this.thread;
    const { position } = this;
    const { upwardMoves } = position;
    if (display.hasMoreAbove) {
      await history.ensureStartLoaded();
      if (!this.isAttached) return;
      flushSync(this.redraw);
    }
    if (position.upwardMoves !== upwardMoves || position.isFollowing) return;
    const [top] = position.layout.rows;
    if (top && position.viewport.scrollTop > 0) position.show(top.key, position.viewport.above);
    this.updateNow();
  }

  /** A question that stays on top is edited there: its row comes to it. */
  private keepEditInPlace(messageId: string) {
    const row = this.elements.rows.get(messageId);
    if (!row?.checkVisibility()) return;
    this.position.keep(messageId, Math.max(edgeInsetPx, this.elements.screenYOf(row)));
  }

  /**
   * The work of a reply folds when that ends, but not if it would move what is being read: for a reader
   * who has left the end, or where there is less above than would go. It then waits for the next message.
   */
  private foldFinishedWork() {
    const { blocks } = this.thread.display;
    const { goesWithEnd, layout, viewport } = this.position;
    const { heldOpenIds, streamingIds, visibleRenderBlocks: rows } = blocks;
    const staysOpen = (id: string) => {
      const start = rows.findIndex((row) => row.messageId === id && row.isActivityStart);
      const end = rows.findIndex((row) => row.messageId === id && row.isActivityEnd);
      const work = rows.slice(start + 1, end + 1);
      const height = work.reduce((sum, { key }) => sum + layout.heightOf(layout.indexOf(key)), 0);
      return !goesWithEnd || height > viewport.scrollTop;
    };
    const finished = heldOpenIds.filter((id) => !streamingIds.includes(id));
    blocks.heldOpenIds = [...finished.filter(staysOpen), ...streamingIds];
  }

  /** Long work is read upwards from its end, since its older steps come as the reader nears them. */
  private showEndOfWork(messageId: string) {
    const { blocks, scroll } = this.thread.display;
    const { layout, viewport } = this.position;
    const rows = blocks.visibleRenderBlocks;
    this.draw(rows, this.thread.display.hasMoreAbove);
    const index = rows.findIndex((row) => row.messageId === messageId && row.isActivityEnd);
    const key = rows[index]?.key;
    const bottom = viewport.height - scroll.composerClearancePx;
    if (!key || layout.offsetOf(index + 1) - this.position.viewTop <= bottom) return;
    this.position.show(key, bottom, () => layout.heightOf(layout.indexOf(key)));
  }
}
