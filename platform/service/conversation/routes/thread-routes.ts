/*
 * Answers questions about a thread and its messages, and undoes, redoes or reverts the changes
 * that its turns have made to files. Most handlers first let `ownThread` make sure of the thread,
 * and those that name a message then get its turn from `turnOf`. Both throw when something does
 * not fit, so nothing behind them runs. The search for threads in a space has no thread to check
 * and asks for membership instead.
 */
import { type Context, Hono } from "hono";
import { z } from "zod";
import { searchRootThreads } from "#shared/sync/queries/search.ts";
import type { UndoReply } from "#shared/types/changes.ts";
import { requireIdentity } from "../../auth/require-identity.ts";
import { changeFiles } from "../../changes/change-files.ts";
import { MessageUndo } from "../../changes/message-undo.ts";
import type { ServiceEnv } from "../../env.ts";
import type { ServiceParts } from "../../parts.ts";
import { Refusal, readBody } from "../../refusal.ts";
import { requireMember } from "../../spaces/require-member.ts";
import { situation } from "../agent/model/situation.ts";
import { systemPrompt } from "../agent/model/system-prompt.ts";
import type { Chat } from "../chat.ts";
import { noSuchMessage } from "../rows/message-rows.ts";
import { noSuchThread, type OwnedThread } from "../rows/thread-rows.ts";
import { rowId } from "./requests.ts";

const undoRequest = z.object({ messageId: rowId, force: z.boolean().default(false) });
const redoRequest = z.object({ force: z.boolean().default(false) });
/**
 * The thread stands in the body, since the path of a revert has none. Unlike undo and redo, a
 * revert is forced unless the body says otherwise.
 */
const revertRequest = z.object({
  threadId: rowId,
  messageId: rowId,
  force: z.boolean().default(true),
});

const maxFoundThreads = 20;

/** What can be asked about a thread apart from its turns, and the undoing of its changes. */
export function threadRoutes(parts: ServiceParts, chat: Chat): Hono<ServiceEnv> {
  const { rows, tokens } = parts;
  const { threads } = chat.rows;
  // The inner `parts` hide the outer ones, so the undo works with what `changeFiles` hands in.
  // Each change gets a `MessageUndo` of its own.
  const changeBy = <Result>(change: (undo: MessageUndo) => Result) =>
    changeFiles(parts, (parts) => change(new MessageUndo(parts, threads)));
  const signedIn = requireIdentity(tokens);

  /** Refuses unless the thread is the caller's, and lies in the space if the path names one. */
  const ownThread = (c: Context<ServiceEnv>, threadId = c.req.param("threadId") ?? "") => {
    const thread = threads.owned(c.get("identity"), threadId);
    // Without a space in the path the thread's space is compared with itself, which passes. A
    // wrong space gets the same refusal as a thread that does not exist.
    if ((c.req.param("spaceId") ?? thread.spaceId) !== thread.spaceId) throw noSuchThread();
    return thread;
  };

  const turnOf = ({ threadId }: OwnedThread, messageId: string) => {
    const message = rows.read("messages", messageId);
    // A missing message has no thread id either, so it fails the first comparison. A message of
    // another thread and one without a turn are refused in the same way.
    if (message?.thread_id !== threadId || message.turn_order === null) throw noSuchMessage();
    return message.turn_order;
  };

  return new Hono<ServiceEnv>()
    .get("/chat/system-prompt/:threadId", signedIn, (c) => {
      const thread = ownThread(c);
      const newest = chat.rows.messages.newestAsked(thread.threadId);
      // In a thread where nobody has asked anything yet, the second part is null. It is filtered
      // out, and the system prompt stands alone.
      const told = [systemPrompt(parts, thread), newest && situation(parts, newest)];
      return c.json({ systemPrompt: told.filter(Boolean).join("\n\n") });
    })
    .get("/spaces/:spaceId/threads", requireMember(parts), (c) => {
      const spaceId = c.req.param("spaceId");
      const pattern = c.req.query("title");
      const [sql, values] = searchRootThreads(spaceId, c.get("identity"), pattern, maxFoundThreads);
      // The search gives no statement when there is nothing to look for, so this has to come
      // before the database is asked.
      if (!sql) throw new Refusal(400, "There is no title to search for.");
      return c.json({ threads: parts.database.all(sql, [...values]) });
    })
    .get("/threads/:threadId/messages/:messageId/location", signedIn, (c) =>
      c.json({ turnOrder: turnOf(ownThread(c), c.req.param("messageId")) }),
    )
    .get("/threads/:threadId/search", signedIn, async (c) => {
      // Ownership is settled first, so nothing is loaded or searched for somebody else's thread.
      const { threadId } = ownThread(c);
      // It brings the markdown parser, and needs the addresses that the pages are built with.
      const { searchRequest, searchSegments } = await import("../rows/segment-search.ts");
      const request = searchRequest.safeParse(c.req.query());
      if (!request.success) throw new Refusal(400, z.prettifyError(request.error));
      return c.json(await searchSegments(parts, threadId, request.data));
    })
    .post("/spaces/:spaceId/changes/undo/:threadId/apply", signedIn, async (c) => {
      const { messageId, force } = await readBody(c, undoRequest);
      const thread = ownThread(c);
      // Found before the change begins, so a message that does not belong to the thread is refused
      // while the files are still untouched.
      const turnOrder = turnOf(thread, messageId);
      const changeIds = await changeBy((undo) =>
        undo.apply(thread, messageId, { turnOrder, force }),
      );
      return c.json({ messageId, changeIds } satisfies UndoReply);
    })
    .post("/spaces/:spaceId/changes/undo/:threadId/redo", signedIn, async (c) => {
      // Most have no body.
      const { force } = (await c.req.text()) ? await readBody(c, redoRequest) : { force: false };
      const thread = ownThread(c);
      // No message is named here. What is to be done again has to follow from the thread.
      await changeBy((undo) => undo.redo(thread, { force }));
      return c.json({ ok: true });
    })
    .post("/spaces/:spaceId/drive/revert", signedIn, async (c) => {
      const { threadId, messageId, force } = await readBody(c, revertRequest);
      // The id comes from the body, but the space in the path is still compared with that of the
      // thread.
      const thread = ownThread(c, threadId);
      const turnOrder = turnOf(thread, messageId);
      await changeBy((undo) => undo.revert(thread, { turnOrder, force }));
      return c.json({ ok: true });
    });
}
