/*
 * Brings a linked message or segment into the loaded history, whichever page it is on. For a
 * message it finds the turn order and has the history move there; for a segment it expands the
 * reply and loads one older page after another. Each wait has a time limit, and running out of it
 * ends the search without an error, so callers must check for themselves whether the target is
 * there.
 */
import { when } from "mobx";
import { selectMessageTurnOrder } from "../../../../sync/queries/messages.ts";
import { readJsonResponse } from "../../../ground/api/responses.ts";
import { readRows } from "../../../ground/db/read-rows.ts";
import type { ReadingPlace } from "../display/thread-scroll.ts";
import { isToolCall } from "../records/segments.ts";
import type { Thread } from "../thread.ts";
import { maxPageKeys } from "./page-keys.ts";
import type { ThreadHistory } from "./thread-history.ts";

/** The place in a thread that a link or a search result leads to. */
export interface OpenTarget {
  messageId?: string | null;
  segmentId?: string | null;
  segmentOrder?: number | null;
  turnOrder?: number | null;
  /** Where it was when it was read last. Without one it comes into the middle. */
  place?: ReadingPlace | null;
}

const messageWaitMs = 8000;
/**
 * Holds for each page in turn, so a segment that lies several pages back can take a multiple of
 * this.
 */
const activityPageWaitMs = 4000;

/** Loads a message and those around it, and waits a while for them to come. */
export async function loadThroughMessage(
  thread: Thread,
  messageId: string,
  knownTurnOrder?: number | null,
): Promise<void> {
  const { history, view, threadId } = thread;
  if (!history.isWatching || view.hasMessage(messageId)) return;
  const turnOrder = knownTurnOrder ?? (await findTurnOrder(thread, messageId));
  // The thread may have taken another id during the lookup, and the turn order found would then
  // belong to a different thread.
  if (turnOrder === null || thread.threadId !== threadId) return;
  await loadAroundTurn(history, turnOrder);
}

export async function loadAroundTurn(history: ThreadHistory, turnOrder: number): Promise<void> {
  history.reachTurn(turnOrder);
  const hasSettled = () => history.hasServerContent && !history.isSeeking;
  // Also ends when the history is no longer watched, as nothing more would arrive then. The
  // outcome is not passed on.
  await becomes(() => hasSettled() || !history.isWatching, messageWaitMs);
}

/** Expands a reply, and loads its older pages until one has the segment. */
export async function loadThroughSegment(
  { history, view }: Thread,
  messageId: string,
  segmentId?: string | null,
  segmentOrder?: number | null,
): Promise<void> {
  // Searched anew at each call, since the row can be replaced as its pages come in.
  const find = () => view.messages.find(({ id }) => id === messageId);
  const message = find();
  if (!history.isWatching || !message) return;
  history.expandActivity(messageId, message.segment_count ?? message.segments.length);

  const segments = () => find()?.segments ?? [];
  const isFound = () =>
    segments().some(
      (segment) =>
        (segmentId && segment.segmentId === segmentId) ||
        (isToolCall(segment) && segment.id === segmentId) ||
        (typeof segmentOrder === "number" && segment.order === segmentOrder),
    );
  // The pages are there once the first segment is as old as the oldest order asked for. If that is
  // 40 and the first segment has order 60, the wait goes on; at 40 or less it is over. With no
  // window the bound is infinite, so nothing is waited for.
  const hasPagesArrived = () =>
    (segments()[0]?.order ?? 0) <= (history.activity.oldestOrder(messageId) ?? Infinity);
  // The bound on the rounds ends the loop even if the history keeps reporting more.
  for (let page = 0; page < maxPageKeys; page++) {
    if (!(await becomes(() => isFound() || hasPagesArrived(), activityPageWaitMs))) return;
    if (isFound() || !history.hasMoreActivity(messageId)) return;
    await history.loadOlderActivity(messageId);
  }
}

/**
 * The local table is asked first, and the server only if it has no numeric order. A failure of
 * either gives null, which the caller treats as a message that can't be found.
 */
async function findTurnOrder({ runtime, threadId }: Thread, messageId: string) {
  try {
    const [row] = await readRows(runtime.db, selectMessageTurnOrder(threadId, messageId));
    if (typeof row?.turn_order === "number") return row.turn_order;
    const location = await readJsonResponse<{ turnOrder: number | null }>(
      runtime.api.rpc.get("/threads/:threadId/messages/:messageId/location", {
        param: { threadId, messageId },
      }),
    );
    return location.turnOrder ?? null;
  } catch {
    return null;
  }
}

/**
 * `when` rejects once its time is up; here that becomes false, so that callers can branch on it
 * without a catch.
 */
function becomes(condition: () => boolean, timeout: number): Promise<boolean> {
  return when(condition, { timeout }).then(
    () => true,
    () => false,
  );
}
