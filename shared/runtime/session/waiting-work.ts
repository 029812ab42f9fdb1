import { selectWaitingRows } from "../../sync/queries/upload-queue.ts";
import type { AppRuntime } from "../app-runtime.ts";
import { Outbox } from "../conversation/thread/send/outbox.ts";
import { waitAtMost } from "../ground/db/time-limit.ts";
import { uploadPatienceMs, waitWhileUploading } from "../ground/db/while-uploading.ts";

/** What has been done in a session that the service does not know yet. */
export interface WaitingWork {
  messages: number;
  changes: number;
  /** The database could not be read, and may hold more. */
  isUnreadable?: boolean;
}

/** Parts of a message, read marks and where somebody has been on the web: of these the user knows nothing. */
const uncounted = new Set<unknown>([
  "browser_history_urls",
  "browser_history_visits",
  "browser_profiles",
  "browser_sessions",
  "browser_tabs",
  "browser_windows",
  "files",
  "segments",
  "thread_user_state",
]);

/** Gives what waits the time to leave for as long as that goes on. Answers what is left. */
export async function sendWaitingWork(runtime: AppRuntime, actorId: string): Promise<WaitingWork> {
  let left: WaitingWork = { messages: 0, changes: 0 };
  await waitWhileUploading(runtime, async () => {
    left = await countWaitingWork(runtime, actorId);
    return left.messages + left.changes;
  });
  return left;
}

/** The rows of a message, and what sending it changes in its thread, count as that message. */
export async function countWaitingWork(runtime: AppRuntime, actorId: string): Promise<WaitingWork> {
  const unsent = new Outbox(runtime, actorId)
    .all()
    .filter(({ isStored, needsPost, status }) => !isStored || needsPost || status);
  const messageIds = new Set<unknown>(unsent.map(({ messageId }) => messageId));
  const threadIds = new Set<unknown>(unsent.map(({ threadId }) => threadId));
  // A database that hangs or is broken must not keep anybody from leaving.
  const reading = runtime.db.getAll(...selectWaitingRows());
  const read = await waitAtMost(uploadPatienceMs, reading).catch(() => null);
  const isRead = read !== null && !read.isLate;
  const rows = isRead ? read.value : [];
  for (const { name, id, thread_id } of rows) {
    if (name !== "messages" || thread_id === null) continue;
    messageIds.add(id);
    threadIds.add(thread_id);
  }
  const changes = rows.filter(({ name, id }) => {
    if (uncounted.has(name) || messageIds.has(id)) return false;
    return name !== "threads" || !threadIds.has(id);
  });
  const counted = { messages: messageIds.size, changes: changes.length };
  return isRead ? counted : { ...counted, isUnreadable: true };
}
