/*
 * Decides when a thread fetches more of its history and when it lets some go, from the rows now
 * drawn and whether the view follows the end. Away from the end it fetches older steps, missing
 * turns and older pages near the reader; while following it releases old pages or what lies before
 * gaps, and fetches only to fill the view. The loading itself is done by the thread's display and
 * history stores.
 */
import type { RenderBlock } from "#shared/runtime/conversation/thread/display/blocks/render-block.ts";
import type { HistoryGap } from "#shared/runtime/conversation/thread/history/thread-history.ts";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import type { ScrollPosition } from "./scroll-position.ts";

/**
 * Serves both as the distance from the first row at which older turns are requested, and as the
 * margin around the drawn rows in which gaps are narrowed.
 */
const LOAD_OLDER_NEAR_TOP_ROWS = 12;
const FILL_VIEWPORT_SLACK_PX = 48;

/** The turns that are missing between a row and the next one. */
export function gapBelow(
  { display, history }: Thread,
  rows: readonly RenderBlock[],
  index: number,
): HistoryGap | undefined {
  const [row, next] = [rows[index], rows[index + 1]];
  if (history.gaps.length === 0 || !row || !next) return;
  // A row without a known turn counts as Infinity: as the lower row it lies beyond any gap, as the
  // upper one it matches none. For a gap after turn 4 and before turn 9, rows of turns 4 and 9
  // match, but rows of turns 4 and 5 do not.
  const turnOf = ({ messageId }: RenderBlock) =>
    display.messageViewFor(messageId)?.message.turn_order ?? Infinity;
  const [turn, nextTurn] = [turnOf(row), turnOf(next)];
  return history.gaps.find(({ after, before }) => turn <= after && nextTurn >= before);
}

/** Asks for missing turns, and for the older steps of a long reply, before the reader gets to them. */
export class OlderHistory {
  /** Each page of steps takes another move upwards, or a header in view would load them all. */
  private movesAtLastSteps = 0;

  constructor(
    private readonly thread: Thread,
    private readonly position: ScrollPosition<RenderBlock>,
  ) {}

  loadWhatIsNear() {
    const { display, history } = this.thread;
    const { drawn, isFollowing, layout, viewport } = this.position;
    const firstDrawn = layout.rows[drawn.first];
    if (!isFollowing) {
      this.loadOlderSteps();
      this.narrowGaps();
    } else if (history.gaps.length > 0) {
      // Pages are released by the first drawn row only when there are no gaps; with gaps, what
      // lies before them goes instead.
      history.releaseBeforeGaps();
    } else if (firstDrawn && drawn.first > 0) {
      display.scroll.releaseOlderPages(firstDrawn.messageId);
    }

    if (!display.hasMoreAbove || display.loadingOlder) return;
    if (!isFollowing && drawn.first <= LOAD_OLDER_NEAR_TOP_ROWS) void display.loadOlder();
    else if (isFollowing && viewport.scrollTop <= FILL_VIEWPORT_SLACK_PX) {
      void display.fillViewportIfNeeded();
    }
  }

  private narrowGaps() {
    const { history } = this.thread;
    const { drawn, layout, place } = this.position;
    if (history.gaps.length === 0 || !place) return;
    const readIndex = layout.indexOf(place.key);
    // With rows 20 to 30 drawn, indexes 8 to 42 are searched. Indexes outside the list are
    // harmless, as gapBelow finds no row there. The flag passed on tells whether the gap lies
    // above the row being read.
    const last = drawn.last + LOAD_OLDER_NEAR_TOP_ROWS;
    for (let index = drawn.first - LOAD_OLDER_NEAR_TOP_ROWS; index <= last; index++) {
      const gap = gapBelow(this.thread, layout.rows, index);
      if (gap) history.narrowGap(gap, index < readIndex);
    }
  }

  private loadOlderSteps() {
    const { display, history } = this.thread;
    const { drawn, layout, upwardMoves } = this.position;
    // The move is used up even if the loop then finds nothing to load, so calls repeated without a
    // new upward move end here.
    if (upwardMoves === this.movesAtLastSteps) return;
    this.movesAtLastSteps = upwardMoves;

    for (const block of layout.rows.slice(drawn.first, drawn.last + 1)) {
      if (!block.isActivityStart || !block.header?.expanded) continue;
      const { messageId } = block;
      const message = display.messageViewFor(messageId)?.message;
      // A first loaded segment of order 40 means that earlier ones are absent; order 0, or no
      // segments at all, counts as complete.
      const lacksSteps = (message?.segments[0]?.order ?? 0) > 0;
      if (!lacksSteps || display.activityBoundaryStatus(messageId) !== "idle") continue;
      // Work that has failed, or has no answer, is open without the reader's doing.
      if (history.activity.expandedIds.has(messageId)) void display.loadOlderActivity(messageId);
      else history.expandActivity(messageId, message?.segment_count ?? 0);
    }
  }
}
