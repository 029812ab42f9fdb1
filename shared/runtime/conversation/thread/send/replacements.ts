import { action, when } from "mobx";
import { compareMessageOrder } from "../../../../sync/message-order.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { type ThreadMessage, toLocalMessageRow } from "../records/messages.ts";
import type { ThreadView } from "../view/thread-view.ts";
import { STREAMING_MESSAGE_ID } from "../view/visible-messages.ts";
import type { PendingEdit, PendingSend } from "./pending-send.ts";
import type { SendingThread } from "./sending-thread.ts";
import type { SentRows } from "./sent-rows.ts";

/**
 * The messages that edits replace. They are only hidden until the new message has its turn, so that an
 * edit which is refused costs nothing.
 */
export class Replacements {
  /** By the id of the new message. */
  private readonly hidden = new Map<string, { thread: SendingThread; rows: ThreadMessage[] }>();

  constructor(
    private readonly runtime: AppRuntime,
    private readonly rows: SentRows,
  ) {}

  /** Null when the message is not shown. Names what is shown of the rest; `withStoredIds` adds all. */
  findShown(view: ThreadView, messageId: string): PendingEdit | null {
    const shown = view.visibleMessages;
    const index = shown.findLastIndex(({ id }) => id === messageId);
    const message = shown[index];
    if (!message) return null;
    const { id, global_message_order, created_at, turn_order } = message;
    return {
      cut: { id, globalMessageOrder: global_message_order ?? null, createdAt: created_at },
      turnOrder: turn_order ?? null,
      cleanupIds: idsOf(shown.slice(index)),
    };
  }

  async findStored(view: ThreadView, messageId: string): Promise<PendingEdit> {
    const row = await this.rows.read(messageId);
    if (!row) throw new Error(`Cannot replace missing local message ${messageId}`);
    const { id, globalMessageOrder, createdAt, turnOrder } = toLocalMessageRow(row);
    const cut = { id, globalMessageOrder, createdAt };
    const later = view.visibleMessages.filter((shown) => compareMessageOrder(shown, cut) >= 0);
    return { cut, turnOrder, cleanupIds: [id, ...idsOf(later)] };
  }

  /** Adds the messages after the edited one that the view has not loaded. */
  async withStoredIds(thread: SendingThread, pending: PendingSend): Promise<PendingSend> {
    const { edit, threadId, messageId } = pending;
    if (!edit) return pending;
    const stored = await this.rows.idsFrom(threadId, edit.cut);
    // What still shows stands before the edited message, or was sent after the edit.
    const staying = new Set([messageId, ...idsOf(thread.view.visibleMessages)]);
    const more = stored.filter((id) => !staying.has(id) && !edit.cleanupIds.includes(id));
    if (thread.threadId === threadId) thread.view.removeByIds(more);
    return { ...pending, edit: { ...edit, cleanupIds: [...edit.cleanupIds, ...more] } };
  }

  /** Also stops the turn that runs, and answers that request. */
  @action hide(thread: SendingThread, { messageId, edit }: PendingSend) {
    if (!edit) return null;
    const { display, stream, view } = thread;
    const ids = new Set(edit.cleanupIds);
    this.hidden.set(messageId, { thread, rows: view.messages.filter(({ id }) => ids.has(id)) });
    const stop = display.turnStatus.isAnyStreaming
      ? stream.cancel({ handoff: true, discardActiveTurn: true })
      : null;
    stream.discardLiveTurnForTruncation();
    view.removeByIds(edit.cleanupIds);
    stream.state.forgetCompletedTurns(edit.cleanupIds);
    return stop;
  }

  @action reveal({ messageId, threadId, edit }: PendingSend) {
    const hidden = this.hidden.get(messageId);
    this.hidden.delete(messageId);
    if (!edit || hidden?.thread.threadId !== threadId) return;
    const { view } = hidden.thread;
    for (const id of edit.cleanupIds) view.reclaimSuppressedId(id);
    const rows = hidden.rows.filter(({ id }) => !this.runtime.instant.isDeleted("messages", id));
    view.setCanonicalRows([...view.canonicalRows, ...rows]);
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
  @action dropSends({ cleanupIds }: PendingEdit) {
    const { send } = this.runtime;
    for (const id of cleanupIds) {
      const replaced = send.pendingSends.get(id);
      if (replaced) send.dropPending(replaced);
    }
  }

  async delete(pending: PendingSend, edit: PendingEdit): Promise<void> {
    const { instant } = this.runtime;
    this.hidden.delete(pending.messageId);
    instant.handleBatch(edit.cleanupIds.map((id) => ({ op: "delete", table: "messages", id })));
    this.dropSends(edit);
    await this.rows.truncate(pending, edit);
  }
}

function idsOf(messages: readonly ThreadMessage[]): string[] {
  return messages.map(({ id }) => id).filter((id) => id !== STREAMING_MESSAGE_ID);
}
