import { action, when } from "mobx";
import { compareMessageOrder } from "../../../../sync/message-order.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { toLocalMessageRow } from "../records/messages.ts";
import type { ThreadView } from "../view/thread-view.ts";
import { idsOf } from "./hidden-messages.ts";
import { type PendingEdit, type PendingSend, replacedIds } from "./pending-send.ts";
import type { SendingThread } from "./sending-thread.ts";
import { SentRows } from "./sent-rows.ts";

/** Deletes for good what edits replace. */
export class Replacements {
  constructor(
    private readonly runtime: AppRuntime,
    private readonly rows: SentRows,
  ) {}

  /** Adds the messages after the edited one that the view has not loaded, but none that came since. */
  async withStoredIds(thread: SendingThread, pending: PendingSend): Promise<PendingSend> {
    const { config, edit, threadId, messageId } = pending;
    if (!edit) return pending;
    const stored = await this.rows.idsBetween(threadId, edit.cut, config.seenMessages?.order);
    // What still shows stands before the edited message, or was sent after the edit.
    const staying = new Set([messageId, ...idsOf(thread.view.visibleMessages)]);
    const more = stored.filter((id) => !staying.has(id) && !edit.cleanupIds.includes(id));
    if (thread.threadId === threadId) thread.view.removeByIds(more);
    return { ...pending, edit: { ...edit, cleanupIds: [...edit.cleanupIds, ...more] } };
  }

  /** Waits until the new message is being answered; false when its request has ended before that. */
  async turnStarts(view: ThreadView, messageId: string, request: Promise<unknown>) {
    const hasStarted = () =>
      (view.activeTurnUserMessageId === messageId && Boolean(view.activeTurn?.segments.length)) ||
      view.messages.some((row) => row.reply_to_message_id === messageId);
    const started = when(hasStarted);
    await Promise.race([started, request]);
    started.cancel();
    return hasStarted();
  }

  /** What an edit has replaced is not sent any more. */
  @action dropSends(edit: PendingEdit) {
    const { send } = this.runtime;
    for (const id of replacedIds(edit)) {
      const replaced = send.pendingSends.get(id);
      if (replaced) send.dropPending(replaced);
    }
  }

  async delete(pending: PendingSend, edit: PendingEdit): Promise<void> {
    const { instant } = this.runtime;
    instant.handleBatch(replacedIds(edit).map((id) => ({ op: "delete", table: "messages", id })));
    this.dropSends(edit);
    await this.rows.truncate(pending, edit);
  }
}

/** For a message that its thread has not loaded. One that was deleted elsewhere is replaced by nothing. */
export async function findStoredEdit(
  runtime: AppRuntime,
  { threadId, view }: Pick<SendingThread, "threadId" | "view">,
  messageId: string,
): Promise<PendingEdit | undefined> {
  const row = await new SentRows(runtime).read(messageId);
  if (!row) {
    const param = { threadId: threadId ?? "", messageId };
    const path = "/threads/:threadId/messages/:messageId/location";
    if ((await runtime.api.rpc.get(path, { param })).status === 404) return undefined;
    throw new Error(`Cannot replace missing local message ${messageId}`);
  }
  const { id, globalMessageOrder, createdAt, turnOrder } = toLocalMessageRow(row);
  const cut = { id, globalMessageOrder, createdAt };
  const later = view.visibleMessages.filter((shown) => compareMessageOrder(shown, cut) >= 0);
  return { cut, turnOrder, cleanupIds: [id, ...idsOf(later)] };
}
