import { t } from "@lingui/core/macro";
import { action, computed, observableRef } from "mobx";
import { toError } from "../../../to-error.ts";
import { expectOkResponse, readJsonResponse } from "../../api/responses.ts";
import type { ThreadMessage } from "../records/messages.ts";
import type { Thread } from "../thread.ts";

export type UndoAction = "undo" | "redo";

/** A visible message with its place among them. */
export interface MessageAt {
  message: ThreadMessage;
  index: number;
}

interface Undone {
  messageId: string;
  changeIds: string[];
}

export function undoButtonTooltip(isUndone: boolean): string {
  return isUndone
    ? t`Restore the newest file changes`
    : t`Undo this message and all later file changes`;
}

/** Has the service undo the file changes of a message and of all after it, and bring them back. */
export class ThreadUndo {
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
    if (this.isUndoing(id)) return true;
    if (runtime.changes.isMessageCheckpointExpired(id) || this.isActive) return false;
    if (display.turnStatus.isStreaming || composer.isMessageFadedOut(index)) return false;
    return this.hasChangesAtOrAfterMessage(id);
  }

  isUndone({ message: { id } }: Pick<MessageAt, "message">): boolean {
    return !this.isUndoing(id) && id === this.activeMessageId;
  }

  isMessageFadedOut(index: number): boolean {
    return this.operation?.action !== "undo" && this.activeIndex >= 0 && index > this.activeIndex;
  }

  isMessageLoading(messageId: string): boolean {
    return this.operation?.messageId === messageId;
  }

  hasChangesAtOrAfterMessage(messageId: string): boolean {
    const { display, runtime } = this.thread;
    const index = display.visibleMessages.findLastIndex(({ id }) => id === messageId);
    const later = index < 0 ? [] : display.visibleMessages.slice(index);
    return later.some(({ id }) => runtime.changes.hasRestorablePathsForMessage(id));
  }

  async undo(messageId: string): Promise<void> {
    if (this.isActive) return;
    await this.run("undo", messageId, t`Couldn't undo the file changes`, (param) =>
      readJsonResponse<Undone>(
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
    if (!this.isActive) return -1;
    return this.thread.display.visibleMessages.findLastIndex(
      ({ id }) => id === this.activeMessageId,
    );
  }

  private isUndoing(messageId: string): boolean {
    return this.operation?.action === "undo" && this.isMessageLoading(messageId);
  }

  @action private async run(
    kind: UndoAction,
    messageId: string,
    failureText: string,
    request: (param: { spaceId: string; threadId: string }) => Promise<Undone | null>,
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
      if (this.operation === operation) this.clear();
    }
  }

  @action private settle(undone: Undone | null) {
    const { thread } = this;
    thread.threadRow &&= {
      ...thread.threadRow,
      file_undo_message_id: undone?.messageId ?? null,
      file_undo_change_ids: undone && JSON.stringify(undone.changeIds),
    };
    this.operation = null;
  }
}
