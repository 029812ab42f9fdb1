import { action } from "mobx";
import type { SeenMessages } from "../../../../types/chat.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { ThreadMessage } from "../records/messages.ts";
import type { ThreadView } from "../view/thread-view.ts";
import { isOrdered, STREAMING_MESSAGE_ID } from "../view/visible-messages.ts";
import type { PendingEdit, PendingSend } from "./pending-send.ts";
import { isBusy, type SendingThread } from "./sending-thread.ts";

/**
 * The messages that edits replace. They are only hidden until the new message has its turn, so that an
 * edit which is refused costs nothing.
 */
export class HiddenMessages {
  /** By the id of the new message. */
  private readonly hidden = new Map<string, { thread: SendingThread; rows: ThreadMessage[] }>();

  constructor(private readonly runtime: AppRuntime) {}

  /** Also stops the reply to what is replaced, and answers that request. */
  @action hide(thread: SendingThread, { messageId, edit }: PendingSend) {
    if (!edit) return null;
    const { display, stream, view } = thread;
    const ids = new Set(edit.cleanupIds);
    this.hidden.set(messageId, { thread, rows: view.messages.filter(({ id }) => ids.has(id)) });
    const isEnding = !isBusy(thread, edit);
    const stop =
      isEnding && display.turnStatus.isAnyStreaming
        ? stream.cancel({ handoff: true, discardActiveTurn: true })
        : null;
    if (isEnding) stream.discardLiveTurnForTruncation();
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

  forget({ messageId }: PendingSend) {
    this.hidden.delete(messageId);
  }
}

/** Null when the message is not shown. Names what is shown of the rest; `withStoredIds` adds all. */
export function findShownEdit(view: ThreadView, messageId: string): PendingEdit | null {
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

/** What the user knows to stand in a thread, also below the edits that are on their way. */
export function seenMessagesIn(
  { threadId, view }: Pick<SendingThread, "threadId" | "view">,
  sends: Iterable<PendingSend>,
): SeenMessages {
  const asked = view.messages.filter(({ role }) => role === "user");
  const waiting = [...sends].filter((sent) => sent.threadId === threadId);
  const hidden = waiting.flatMap(({ config }) => config.seenMessages ?? []);
  const unordered = idsOf(asked.filter((row) => !isOrdered(row)));
  const orders = asked.map((row) => row.global_message_order ?? 0);
  return {
    order: Math.max(0, ...orders, ...hidden.map(({ order }) => order)),
    // Each that waits names those before it, which would double with every message.
    ids: [...new Set([...unordered, ...hidden.flatMap(({ ids }) => ids)])],
  };
}

export function idsOf(messages: readonly ThreadMessage[]): string[] {
  return messages.map(({ id }) => id).filter((id) => id !== STREAMING_MESSAGE_ID);
}
