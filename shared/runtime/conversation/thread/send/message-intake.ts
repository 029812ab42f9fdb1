import { action } from "mobx";
import type { ThreadMode } from "../../../../types/chat.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { FileClient } from "../../../files/file-client.ts";
import { isLocalUrl } from "../../../files/file-client.ts";
import { fetchCode } from "../../../ground/page/fetch-code.ts";
import type {
  ComposerAttachment,
  ComposerInput,
  InputContent,
} from "../../composer/composer-input.ts";
import { trimMessage } from "../../composer/trim-message.ts";
import { normalizeThreadMode } from "../thread-mode.ts";
import { buildChatConfig, lastUserMessageConfig } from "./chat-config.ts";
import { findShownEdit, HiddenMessages, seenMessagesIn } from "./hidden-messages.ts";
import { Outbox } from "./outbox.ts";
import {
  chatFilesOf,
  hasFilesToUpload,
  isOnItsWay,
  localUserMessage,
  type PendingEdit,
  type PendingSend,
  type PendingSendFile,
  withFiles,
} from "./pending-send.ts";
import { isBusy, type SendingThread, type StopRequest } from "./sending-thread.ts";

/** The same text again within this time is a press that has bounced, unless the user has typed it anew. */
export const SEND_DUPLICATE_WINDOW_MS = 2_000;

/** One try to get a message to the service. */
export interface Attempt {
  /** Where it was begun; its tab may have been closed since. */
  thread: SendingThread;
  /** The live turn has been started for it. */
  hasTurn: boolean;
  stops: StopRequest[];
}

export interface TakenMessage {
  pending: PendingSend;
  attempt: Attempt;
  /** Until its files would outlive the page. */
  keeping: Promise<unknown>;
  /** Fills the input again. Missing once nobody waits for that any more. */
  refill?(): void;
}

interface MessageParts {
  content: InputContent;
  spaceId: string;
  userId: string;
  edit?: PendingEdit;
}

/**
 * Takes a message out of its input: it shows, and the outbox has it. All else is the work of `SendPipeline`, which
 * may still be on its way to this page.
 */
export class MessageIntake {
  readonly hidden: HiddenMessages;
  private lastSend: { threadId: string; text: string; at: number } | null = null;

  constructor(private readonly runtime: AppRuntime) {
    this.hidden = new HiddenMessages(runtime);
  }

  /** At once, unless a picture is being prepared or the message edits one that is not loaded. */
  async take(
    threadId: string,
    spaceId: string,
    source?: ComposerInput,
  ): Promise<TakenMessage | null> {
    const { runtime } = this;
    const thread = runtime.send.getThread(threadId);
    const userId = runtime.session.user?.id;
    const input = source ?? thread?.composer.input;
    if (!thread || !userId || !input?.hasContent) return null;
    const content = input.isPreparingFiles ? await input.prepared() : input.content;
    const { composer, view } = thread;
    const { editTargetMessageId } = input;
    const editedId = editTargetMessageId ?? (input === composer.input && composer.editingMessageId);
    const found = editedId
      ? (findShownEdit(view, editedId) ?? (await this.findStoredEdit(thread, editedId)))
      : undefined;
    const edit = found && this.withEarlier(found);
    const { text, files } = content;
    const isEmpty = !text.trim() && files.length === 0;
    if (isEmpty || !input.hasContent || thread.threadId !== threadId) return null;

    const pending = this.collect(thread, input, { content, spaceId, userId, edit });
    if (!edit && this.isBounce(pending, input)) return null;
    const attempt = this.show(thread, input, { content, pending });
    const refill = () => {
      this.lastSend = null;
      input.restore(text, files, editTargetMessageId);
      if (editedId) composer.setEditingMessageId(editedId);
    };
    return { pending, attempt, keeping: keepUnsentFiles(runtime.files, pending), refill };
  }

  /** What an edit on its way was to replace, the next edit of it replaces too. */
  private withEarlier(edit: PendingEdit): PendingEdit {
    const edited = this.runtime.send.pendingSends.get(edit.cut.id);
    const earlier = edited?.status === "failed" ? undefined : edited?.edit;
    return earlier ? { ...edit, earlier, turnOrder: edit.turnOrder ?? earlier.turnOrder } : edit;
  }

  private async findStoredEdit(thread: SendingThread, messageId: string) {
    const { findStoredEdit } = await fetchCode(() => import("./replacements.ts"));
    return findStoredEdit(this.runtime, thread, messageId);
  }

  private collect(
    thread: SendingThread,
    input: ComposerInput,
    { content, spaceId, userId, edit }: MessageParts,
  ): PendingSend {
    const { agentContext, modelPreferences, send } = this.runtime;
    const { threadId } = thread;
    const { modelId } = input;
    const text = trimMessage(content.text);
    const mode = resolveSubmitMode(thread, input);
    const effort = modelPreferences.effortFor(modelId);
    const costTier = modelPreferences.costTierFor(modelId);
    const files = content.files.map((file) => prepareFile(this.runtime.files, file, spaceId));
    const linkedFiles = chatFilesOf(files);
    const config = withFiles(buildChatConfig(text, modelId, mode, effort, costTier, []), files);
    config.seenMessages = seenMessagesIn(thread, send.pendingSends.values());
    return {
      messageId: crypto.randomUUID(),
      threadId,
      spaceId,
      userId,
      text,
      modelId,
      mode,
      visibility: send.getThreadTab(threadId)?.visibility === "incognito" ? "incognito" : undefined,
      config,
      agentContextSnapshot: agentContext.captureForCurrentWindow({ linkedFiles }),
      files,
      createdAt: this.timeBehindOthers(threadId, userId),
      edit,
      needsPost: edit?.turnOrder === null,
      status: hasFilesToUpload(files) || this.isBehindUpload(threadId, edit) ? "uploading" : null,
      isStored: false,
    };
  }

  /** Ready, it would be answered once sync has brought it, without the files of the message before it. */
  private isBehindUpload(threadId: string, edit?: PendingEdit): boolean {
    return [...this.runtime.send.pendingSends.values()].some(
      (other) =>
        other.threadId === threadId &&
        other.status === "uploading" &&
        isOnItsWay(other) &&
        !edit?.cleanupIds.includes(other.messageId),
    );
  }

  /** Messages that wait go out in the order of their times, whatever the clock says. */
  private timeBehindOthers(threadId: string, userId: string): number {
    const waiting = new Outbox(this.runtime, userId).all();
    const others = waiting.filter((other) => other.threadId === threadId);
    return Math.max(Date.now(), ...others.map(({ createdAt }) => createdAt + 1));
  }

  private isBounce({ threadId, text }: PendingSend, { isTyped }: ComposerInput): boolean {
    const last = this.lastSend;
    const at = Date.now();
    const isSame = !isTyped && last?.threadId === threadId && last.text === text;
    // The clock may have been set back since.
    if (isSame && Math.abs(at - last.at) < SEND_DUPLICATE_WINDOW_MS) return true;
    if (text) this.lastSend = { threadId, text, at };
    return false;
  }

  @action private show(
    thread: SendingThread,
    input: ComposerInput,
    { content, pending }: { content: InputContent; pending: PendingSend },
  ): Attempt {
    const { composer, display, stream, view } = thread;
    const hasTurn = !pending.status && !isBusy(thread, pending.edit);
    this.runtime.send.setPending(pending);
    this.runtime.userPreferences.setDefaultMode(pending.mode);
    thread.markSubmitStarted();
    if (pending.edit || input.editTargetMessageId) composer.setEditingMessageId(null);
    const stops = [this.hidden.hide(thread, pending)];
    if (hasTurn) stops.push(stream.start(pending.messageId));
    stream.passQuestion();
    view.appendUserMessage(localUserMessage(pending));
    display.scroll.requestPinToLatest();
    input.takeOut(content);
    return { thread, hasTurn, stops };
  }
}

function resolveSubmitMode(thread: SendingThread, input: ComposerInput): ThreadMode {
  const stored = () => thread.threadRow?.mode ?? lastUserMessageConfig(thread.view.messages)?.mode;
  return input.submitMode ?? normalizeThreadMode(stored() ?? input.mode);
}

function prepareFile(
  files: FileClient,
  attachment: ComposerAttachment,
  spaceId: string,
): PendingSendFile {
  const { id, name, mimeType, fileType, width, height, previewUrl } = attachment;
  const file = { id, name, mimeType, fileType, width, height };
  const upload = files.getUpload(id);
  if (upload?.status !== "ready") {
    return { ...file, status: "pending", localUrl: files.getLocalFileUrl(attachment) };
  }
  // The preview of an edited message's file is its stored path, which shows nothing.
  if (previewUrl && isLocalUrl(previewUrl)) {
    files.preCacheBlobUrl(spaceId, upload.result.path, previewUrl);
  }
  return { ...file, status: "ready", localUrl: "", uploadResult: upload.result };
}

/** Lets the files that the service does not have yet outlive the page. */
async function keepUnsentFiles(files: FileClient, pending: PendingSend): Promise<void> {
  const unsent = pending.files.filter(({ localUrl }) => localUrl);
  await Promise.all(unsent.map(({ id, localUrl }) => files.keepLocalFile(id, localUrl)));
}
