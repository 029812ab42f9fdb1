/*
 * Sends undo and redo of a thread's file changes to the service and answers what the message list
 * shows for them. The lasting state lies in two fields of `thread.threadRow`; `operation` holds
 * only the request under way. `undo` and `redo` both go through `run`, which admits one request at
 * a time, and its reply ends in `settle`, which writes the row that the getters read. Whether a
 * message has something to undo is decided by comparing places in the message list.
 */
import { t } from "@lingui/core/macro";
import { action, computed, observableRef } from "mobx";
import { toError } from "../../../to-error.ts";
import type { UndoReply } from "../../../types/changes.ts";
import { expectOkResponse, readJsonResponse } from "../../api/responses.ts";
import type { ThreadMessage } from "../records/messages.ts";
import type { Thread } from "../thread.ts";

export type UndoAction = "undo" | "redo";

/** A visible message with its place among them. */
export interface MessageAt {
  message: ThreadMessage;
  index: number;
}

export function undoButtonTooltip(isUndone: boolean): string {
  return isUndone
    ? t`Restore the newest file changes`
    : t`Undo this message and all later file changes`;
}

/** Has the service undo the file changes of a message and of all after it, and bring them back. */
export class ThreadUndo {
  /**
   * Kept by reference, because `run` compares it by identity with the object it has set.
   */
  @observableRef accessor operation: { action: UndoAction; messageId: string } | null = null;

  constructor(private readonly thread: Thread) {}

  @computed get activeMessageId(): string | null {
    return this.thread.threadRow?.file_undo_message_id ?? null;
  }

  get isActive(): boolean {
    return this.activeMessageId !== null;
  }

  get isLoading(): boolean {
    return this.operation !== null;
  }

  showUndo({ message: { id }, index }: MessageAt): boolean {
    const { runtime, display, composer } = this.thread;
    // Comes first so that the button stays while its own undo runs, even if the row already names
    // the message and `isActive` would hide it.
    if (this.isUndoing(id)) return true;
    if (runtime.changes.isMessageCheckpointExpired(id) || this.isActive) return false;
    if (display.turnStatus.isStreaming || composer.isMessageFadedOut(index)) return false;
    return this.hasChangesAtOrAfterMessage(id);
  }

  isUndone({ message: { id } }: Pick<MessageAt, "message">): boolean {
    return !this.isUndoing(id) && id === this.activeMessageId;
  }

  /**
   * With `activeIndex` 2, message 2 stays and 3 onwards fade. While an undo runs nothing fades;
   * during a redo the messages stay faded until the row is cleared.
   */
  isMessageFadedOut(index: number): boolean {
    return this.operation?.action !== "undo" && this.activeIndex >= 0 && index > this.activeIndex;
  }

  isMessageLoading(messageId: string): boolean {
    return this.operation?.messageId === messageId;
  }

  /**
   * With no changes the last place is -1, below the place of any message, so the answer is false.
   */
  hasChangesAtOrAfterMessage(messageId: string): boolean {
    return this.placeOf(messageId) <= this.lastChangedPlace;
  }

  hasChangesAfterMessage(messageId: string): boolean {
    return this.placeOf(messageId) < this.lastChangedPlace;
  }

  async undo(messageId: string): Promise<void> {
    // One undo stands at a time: it has to be redone or finished before another can be asked for.
    if (this.isActive) return;
    await this.run("undo", messageId, t`Couldn't undo the file changes`, (param) =>
      readJsonResponse<UndoReply>(
        this.thread.runtime.api.rpc.post("/spaces/:spaceId/changes/undo/:threadId/apply", {
          param,
          json: { messageId },
        }),
      ),
    );
  }

  async redo(): Promise<void> {
    if (!this.activeMessageId) return;
    const { rpc } = this.thread.runtime.api;
    await this.run(
      "redo",
      this.activeMessageId,
      t`Couldn't redo the file changes`,
      async (param) => {
        await expectOkResponse(rpc.post("/spaces/:spaceId/changes/undo/:threadId/redo", { param }));
        return null;
      },
    );
  }

  /** A new message has made the undo final; the service clears its own row. */
  finish() {
    this.settle(null);
  }

  @action clear() {
    this.operation = null;
  }

  @computed private get activeIndex(): number {
    const { activeMessageId } = this;
    // Also -1 when the undone message is not among the view's messages, and then nothing fades.
    return activeMessageId === null ? -1 : (this.settledPlaces.get(activeMessageId) ?? -1);
  }

  @computed private get settledPlaces(): ReadonlyMap<string, number> {
    return new Map(this.thread.view.messages.map(({ id }, index) => [id, index]));
  }

  @computed private get liveId(): string | undefined {
    return this.thread.view.liveMessage?.id;
  }

  /** Of the last message that has something to undo; before all places when none has. */
  @computed private get lastChangedPlace(): number {
    const { runtime, view } = this.thread;
    const hasChanges = (id: string) => runtime.changes.hasRestorablePathsForMessage(id);
    const settled = view.messages.findLastIndex(({ id }) => hasChanges(id));
    const { liveId } = this;
    return liveId && hasChanges(liveId) ? Math.max(settled, this.placeOf(liveId)) : settled;
  }

  /** The live reply may stand between two settled messages. What is not shown comes after all. */
  private placeOf(messageId: string): number {
    const { livePlace } = this.thread.view;
    if (!livePlace || messageId !== this.liveId)
      return this.settledPlaces.get(messageId) ?? Infinity;
    // A live reply at index 3 that is not "over" gets 2.5, after settled message 2 and before 3.
    // One that is "over" shares the place of the message at its index.
    return livePlace.kind === "over" ? livePlace.index : livePlace.index - 0.5;
  }

  private isUndoing(messageId: string): boolean {
    return this.operation?.action === "undo" && this.isMessageLoading(messageId);
  }

  /**
   * The action covers only what runs before the first `await`; later writes go through `settle`
   * and `clear`, which are actions themselves.
   */
  @action private async run(
    kind: UndoAction,
    messageId: string,
    failureText: string,
    request: (param: { spaceId: string; threadId: string }) => Promise<UndoReply | null>,
  ): Promise<void> {
    const { runtime, threadId } = this.thread;
    const spaceId = runtime.space.currentSpaceId;
    if (!spaceId || this.isLoading) return;
    const operation = { action: kind, messageId };
    this.operation = operation;
    try {
      const undone = await request({ spaceId, threadId });
      // The tab may show another thread by now.
      if (this.operation === operation) this.settle(undone);
    } catch (error) {
      runtime.toast.error(toError(error).message || failureText);
      // The toast appears in any case, but the state is cleared only if it still belongs to this
      // request; a newer operation keeps its own.
      if (this.operation === operation) this.clear();
    }
  }

  @action private settle(undone: UndoReply | null) {
    const { thread } = this;
    // Without a row nothing is written. A null reply, as from `redo` or `finish`, sets both fields
    // to null, which makes `isActive` false.
    thread.threadRow &&= {
      ...thread.threadRow,
      file_undo_message_id: undone?.messageId ?? null,
      file_undo_change_ids: undone && JSON.stringify(undone.changeIds),
    };
    this.operation = null;
  }
}
