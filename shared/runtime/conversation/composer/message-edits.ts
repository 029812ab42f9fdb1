import { action, compareStructural, computed, observable } from "mobx";
import type { ChatConfig } from "../../../types/chat.ts";
import { plainTextOf, type ThreadMessage } from "../thread/records/messages.ts";
import { modelIdOfConfig } from "../thread/send/chat-config.ts";
import { normalizeThreadMode } from "../thread/thread-mode.ts";
import type { AttachmentTracker } from "./attachment-tracker.ts";
import { type ComposerFields, ComposerInput } from "./composer-input.ts";
import type { ComposerThread } from "./composer-thread.ts";
import type { EditResend } from "./edit-resend.ts";

interface EditBox {
  input: ComposerInput;
  attachments: Pick<AttachmentTracker, "start" | "stop">;
}

/** The edits of sent messages, one at a time, each in an input of its own. What was typed into others is kept. */
export class MessageEdits {
  readonly inputs = observable.map<string, ComposerInput>({}, { deep: false });
  readonly attachments = new Map<string, EditBox["attachments"]>();
  /** Changed texts whose edit was closed, and neither sent nor given up. */
  private readonly kept = new Map<string, ComposerInput>();
  @observable accessor messageId: string | null = null;
  /** The edit that was only opened to read a long message, and leaves the keyboard where it is. */
  @observable accessor readMessageId: string | null = null;
  /** The open edit is being sent, and its box has gone. It comes back if that fails. */
  @observable accessor isLeaving = false;

  constructor(
    private readonly thread: Pick<ComposerThread, "threadRow" | "view">,
    /** Has the model and the mode of a message that names none. */
    private readonly mainInput: ComposerInput,
    private readonly resend: EditResend,
  ) {}

  get isAny(): boolean {
    return this.inputs.size > 0;
  }

  get isWritten(): boolean {
    return this.isAny && !this.isLeaving;
  }

  /** What was only opened to read, and still says the same, holds up no other message. */
  get isAnyTyped(): boolean {
    return this.isAny && (!this.readMessageId || this.isChanged(this.readMessageId));
  }

  /** Among the visible messages; -1 when none is edited. */
  @computed get index(): number {
    const { messageId } = this;
    if (!messageId) return -1;
    return this.thread.view.visibleMessages.findLastIndex(({ id }) => id === messageId);
  }

  hasKept(messageId: string): boolean {
    return this.kept.has(messageId);
  }

  /** An edit whose message is not loaded counts as changed. */
  isChanged(messageId: string): boolean {
    const input = this.inputs.get(messageId);
    const message = this.messageOf(messageId);
    if (!input || !message) return Boolean(input?.hasContent);
    const { files = [], send_status } = message;
    const isSame =
      input.submitText.trim() === plainTextOf(message).trim() &&
      compareStructural(
        files.map(({ path }) => path),
        input.pendingFiles.map(({ previewUrl }) => previewUrl),
      ) &&
      input.modelId === (modelIdOfConfig(this.configOf(messageId)) ?? input.modelId);
    return input.hasContent && (!isSame || send_status === "failed");
  }

  /** A message that is not loaded may have any number of them. */
  hasLaterQuestions(messageId: string): boolean {
    const { visibleMessages } = this.thread.view;
    const index = visibleMessages.findLastIndex(({ id }) => id === messageId);
    return index < 0 || visibleMessages.slice(index + 1).some(({ role }) => role === "user");
  }

  /** How a message was sent. */
  configOf(messageId: string): ChatConfig | null {
    const { threadRow } = this.thread;
    const message = this.messageOf(messageId);
    if (!message) return null;
    return (
      message.config ?? {
        prompt: "",
        modelId: message.model_id || threadRow?.model_id || this.mainInput.modelId,
        mode: normalizeThreadMode(threadRow?.mode ?? this.mainInput.mode),
        files: message.files ?? [],
      }
    );
  }

  modeOf(messageId: string): ComposerFields {
    const { mode, modeExplicit } = this.mainInput;
    const config = this.configOf(messageId);
    return { mode: config?.mode ?? mode, modeExplicit: Boolean(config?.mode) || modeExplicit };
  }

  /** Has the next edit of a message begin with this, or without it with the message as it is. */
  keep(messageId: string, fields?: ComposerFields) {
    if (!fields) return void this.kept.delete(messageId);
    const input = new ComposerInput();
    input.setup({ ...fields, editTargetMessageId: messageId });
    this.kept.set(messageId, input);
  }

  /** Answers whether anything was kept for the message. */
  moveKept(messageId: string, newMessageId: string): boolean {
    const kept = this.kept.get(messageId);
    if (!kept) return false;
    kept.editTargetMessageId = newMessageId;
    this.kept.delete(messageId);
    this.kept.set(newMessageId, kept);
    return true;
  }

  /** `make` gets what was kept of the edit, and is called only for one that is not open yet. */
  @action open(messageId: string, make: (kept?: ComposerInput) => EditBox) {
    for (const id of [...this.inputs.keys()]) if (id !== messageId) this.close(id);
    this.messageId = messageId;
    this.readMessageId = null;
    if (this.inputs.has(messageId)) return;

    const kept = this.kept.get(messageId);
    kept?.applyOverrides(this.modeOf(messageId));
    const { input, attachments } = make(kept);
    this.kept.delete(messageId);
    this.inputs.set(messageId, input);
    this.attachments.set(messageId, attachments);
    attachments.start();
  }

  /** Gives up what was typed. */
  @action cancel(messageId: string) {
    this.forget(messageId);
    if (this.messageId === messageId) this.messageId = [...this.inputs.keys()][0] ?? null;
  }

  /** What was typed is there again when the message is next edited. */
  @action closeAll() {
    for (const id of [...this.inputs.keys()]) this.close(id);
    this.messageId = null;
  }

  @action forget(messageId: string) {
    this.attachments.get(messageId)?.stop();
    this.attachments.delete(messageId);
    this.inputs.delete(messageId);
    this.resend.drop(messageId);
  }

  private close(messageId: string) {
    const input = this.inputs.get(messageId);
    if (input && this.isChanged(messageId)) this.kept.set(messageId, input);
    this.forget(messageId);
  }

  private messageOf(messageId: string): ThreadMessage | undefined {
    return this.thread.view.messages.findLast(({ id }) => id === messageId);
  }
}
