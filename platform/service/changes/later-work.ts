import type { ChangeParts } from "./change-files.ts";
import type { Snapshot } from "./snapshots.ts";

/** A file that another thread has changed: its row in `turn_change_paths`, with the title of the thread. */
export interface LaterWork {
  id: string;
  thread_id: string;
  user_id: string;
  status: string;
  title: string | null;
}

/** What other threads have written into a file since a change of it, and nobody has undone. */
export function laterWorkOn(
  { id }: Snapshot,
  since: "created_at" | "updated_at",
  { database }: Pick<ChangeParts, "database">,
): LaterWork[] {
  return database.all(
    `SELECT later.id, later.thread_id, later.user_id, later.status, threads.title
     FROM turn_change_paths AS own JOIN turn_change_paths AS later ON later.path = own.path
       LEFT JOIN threads ON threads.id = later.thread_id
     WHERE own.id = ? AND later.thread_id <> own.thread_id AND later.space_id = own.space_id
       AND later.computer_id IS own.computer_id AND later.status <> 'restored'
       AND later.created_at > own.${since}`,
    [id],
  ) as unknown as LaterWork[];
}

/**
 * It goes with the text below it, and "Undo" on it would bring back one that is gone as well. Answers the rows
 * that waited for a decision.
 */
export function settleLaterWork(
  work: readonly LaterWork[],
  { clock, rows }: Pick<ChangeParts, "clock" | "rows">,
): string[] {
  const pendingIds = work.filter(({ status }) => status === "pending").map(({ id }) => id);
  for (const id of pendingIds) {
    rows.write("turn_change_paths", id, { status: "restored", updated_at: clock.now() });
  }
  return pendingIds;
}

/** The user's own threads among those that have written. Older clients look for the titles themselves. */
export function ownThreadsIn(work: readonly LaterWork[], userId: string) {
  const own = work.filter(({ user_id }) => user_id === userId);
  return {
    threadIds: [...new Set(own.map(({ thread_id }) => thread_id))],
    threadTitles: [...new Set(own.flatMap(({ title }) => title || []))],
  };
}
