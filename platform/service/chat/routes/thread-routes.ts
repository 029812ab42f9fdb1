/*
 * Answers questions about a single thread and keeps the state of its file changes. Handlers pass
 * through `ownThread` before they touch the thread, then `turnOf` turns a message into its turn
 * number and `changesFrom` gathers the changes from that turn on. Undo only notes these ids on the
 * thread and redo clears the note, while revert marks the changes themselves, and their paths, as
 * restored.
 */
import { type Context, Hono } from "hono";
import { z } from "zod";
import { requireIdentity } from "../../auth/require-identity.ts";
import type { ServiceEnv } from "../../env.ts";
import type { ServiceParts } from "../../parts.ts";
import { readBody } from "../../refusal.ts";
import type { Chat } from "../chat.ts";
import { noSuchMessage } from "../rows/message-rows.ts";
import { noSuchThread } from "../rows/thread-rows.ts";
import { rowId } from "./requests.ts";

const undoRequest = z.object({ messageId: rowId });
const revertRequest = z.object({ threadId: rowId, messageId: rowId });

/** What can be asked about a thread apart from its turns, and the undoing of its changes. */
export function threadRoutes(parts: ServiceParts, chat: Chat): Hono<ServiceEnv> {
  const { database, rows, tokens } = parts;
  const { threads } = chat.rows;
  const signedIn = requireIdentity(tokens);

  /** Refuses unless the thread is the caller's, and lies in the space if the path names one. */
  const ownThread = (c: Context<ServiceEnv>, threadId = c.req.param("threadId") ?? "") => {
    // The id comes from the path unless the caller hands one in, as the revert route does from its
    // body. Where the path names no space, the thread's space is compared with itself and passes.
    const { spaceId } = threads.owned(c.get("identity"), threadId);
    if ((c.req.param("spaceId") ?? spaceId) !== spaceId) throw noSuchThread();
    return threadId;
  };

  const turnOf = (threadId: string, messageId: string) => {
    const message = rows.read("messages", messageId);
    // A message that is missing, lies in another thread or has no turn yet gets the same refusal.
    // Without the thread check, a message of a foreign thread would give away its place.
    if (message?.thread_id !== threadId || message.turn_order === null) throw noSuchMessage();
    return message.turn_order as number;
  };

  // The turn of the message itself counts too: in a thread of five turns, a message of turn 3
  // gives the changes of turns 3, 4 and 5, the oldest first.
  const changesFrom = (threadId: string, messageId: string) =>
    database
      .all(
        `SELECT id FROM turn_changes WHERE thread_id = ? AND turn_order >= ?
         ORDER BY turn_order, created_at`,
        [threadId, turnOf(threadId, messageId)],
      )
      .map(({ id }) => id as string);

  // Each path row repeats the status of its change in `turn_change_status`, so both tables have to
  // be written together or they would disagree. One reading of the clock gives them all the same
  // time.
  const markRestored = (changeId: string) => {
    const updated_at = parts.clock.now();
    rows.write("turn_changes", changeId, { status: "restored", updated_at });
    const sql = "SELECT id FROM turn_change_paths WHERE turn_change_id = ?";
    for (const { id } of database.all(sql, [changeId])) {
      const values = { status: "restored", turn_change_status: "restored", updated_at };
      rows.write("turn_change_paths", id as string, values);
    }
  };

  return new Hono<ServiceEnv>()
    .get("/chat/system-prompt/:threadId", signedIn, (c) => {
      const title = threads.read(ownThread(c))?.title;
      return c.json({ systemPrompt: `You are the user's teammate in the thread "${title}".` });
    })
    .get("/threads/:threadId/messages/:messageId/location", signedIn, (c) =>
      c.json({ turnOrder: turnOf(ownThread(c), c.req.param("messageId")) }),
    )
    .post("/spaces/:spaceId/changes/undo/:threadId/apply", signedIn, async (c) => {
      const { messageId } = await readBody(c, undoRequest);
      const threadId = ownThread(c);
      // Gathered before the thread is updated, so an unknown message is refused with the earlier
      // note left as it was. Where nothing changed, the note holds an empty list, not null.
      const changeIds = changesFrom(threadId, messageId);
      threads.update(threadId, {
        file_undo_message_id: messageId,
        file_undo_change_ids: JSON.stringify(changeIds),
      });
      return c.json({ messageId, changeIds });
    })
    .post("/spaces/:spaceId/changes/undo/:threadId/redo", signedIn, (c) => {
      threads.update(ownThread(c), { file_undo_message_id: null, file_undo_change_ids: null });
      return c.json({ ok: true });
    })
    .post("/spaces/:spaceId/drive/revert", signedIn, async (c) => {
      const { threadId, messageId } = await readBody(c, revertRequest);
      const changeIds = changesFrom(ownThread(c, threadId), messageId);
      // One transaction spans all the changes, so a failure halfway does not leave some restored
      // and others not.
      database.transaction(() => changeIds.forEach(markRestored));
      return c.json({ ok: true });
    });
}
