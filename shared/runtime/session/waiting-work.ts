import { selectWaitingRows } from "../../sync/queries/upload-queue.ts";
import type { AppRuntime } from "../app-runtime.ts";
import { waitAtMost } from "../db/time-limit.ts";
import { Outbox } from "../thread/send/outbox.ts";

/** What has been done in a session that the service does not know yet. */
export interface WaitingWork {
  messages: number;
  changes: number;
}

/** A line on which nothing has moved for so long will not bring the rest either. */
const patienceMs = 4_000;
const pollMs = 200;

/** Parts of a message, and read marks, of which the user knows nothing. */
const uncounted = new Set<unknown>(["segments", "files", "thread_user_state"]);

/** Gives what waits the time to leave for as long as that goes on. Answers what is left. */
export async function sendWaitingWork(runtime: AppRuntime, actorId: string): Promise<WaitingWork> {
  const { syncStatus } = runtime;
  if (syncStatus.isPausing) syncStatus.retryConnection();
  let left = await countWaitingWork(runtime, actorId);
  let movedAt = Date.now();
  while (left.messages + left.changes > 0 && Date.now() - movedAt < patienceMs) {
    await new Promise((resolve) => setTimeout(resolve, pollMs));
    const now = await countWaitingWork(runtime, actorId);
    if (now.messages + now.changes < left.messages + left.changes) movedAt = Date.now();
    left = now;
  }
  return left;
}

/** The rows of a message, and what sending it changes in its thread, count as that message. */
export async function countWaitingWork(runtime: AppRuntime, actorId: string): Promise<WaitingWork> {
  const unsent = new Outbox(runtime, actorId)
    .all()
    .filter(({ isStored, needsPost, status }) => !isStored || needsPost || status);
  const messageIds = new Set<unknown>(unsent.map(({ messageId }) => messageId));
  const threadIds = new Set<unknown>(unsent.map(({ threadId }) => threadId));
  // A database that hangs must not keep anybody from leaving.
  const read = await waitAtMost(patienceMs, runtime.db.getAll(...selectWaitingRows()));
  const rows = read.isLate ? [] : read.value;
  for (const { name, id, thread_id } of rows) {
    if (name !== "messages" || thread_id === null) continue;
    messageIds.add(id);
    threadIds.add(thread_id);
  }
  const changes = rows.filter(({ name, id }) => {
    if (uncounted.has(name) || messageIds.has(id)) return false;
    return name !== "threads" || !threadIds.has(id);
  });
  return { messages: messageIds.size, changes: changes.length };
}
