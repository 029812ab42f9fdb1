import { t } from "@lingui/core/macro";
import { action, compareShallow, computed, reaction } from "mobx";
import type { ChatConfig } from "../../../types/chat.ts";
import {
  explicitUrlFor,
  loadTopLevelDomains,
  needsTopLevelDomains,
} from "../../../url/typed-address.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import { lastUserMessageConfig, modelIdOfConfig } from "../thread/send/chat-config.ts";
import { MessageIntake } from "../thread/send/message-intake.ts";
import { normalizeThreadMode } from "../thread/thread-mode.ts";
import { AttachmentTracker } from "./attachment-tracker.ts";
import type { ComposerThread, StartTurnOptions } from "./composer-thread.ts";
import { EditingComposer } from "./message-edits.ts";

/** Decides whether what the user has written in a thread may be sent, and tries it again. */
export class ThreadComposer extends EditingComposer {
  readonly attachments: AttachmentTracker;
  /** Was refused and stands in no box, such as the start of a plan. */
  private refusedText: string | null = null;

  constructor(thread: ComposerThread, runtime: AppRuntime) {
    super(thread, runtime);
    this.attachments = new AttachmentTracker(runtime, this.input, () => thread.threadId);
    this.input.loadModelId(runtime.modelPreferences.getDefaultModelId());
    runtime.send.adoptIntake(MessageIntake);
  }

  @computed get sendBlocked(): boolean {
    const { channel, display } = this.thread;
    return channel.isChannel || display.contentLoad.contentLoadState === "loading";
  }

  setupModelSyncReaction(): Disposer {
    const { modelPreferences } = this.runtime;
    return reaction(
      () => [this.thread.threadRow?.model_id, modelPreferences.getDefaultModelId()],
      () => this.syncInputConfigFromHierarchy(),
      { equals: compareShallow },
    );
  }

  setupModeSyncReaction(): Disposer {
    const mode = () => this.thread.threadRow?.mode;
    return reaction(mode, () => this.syncInputConfigFromHierarchy(), { fireImmediately: true });
  }

  setupEagerFileUploadReaction(): Disposer {
    this.attachments.start();
    return () => this.attachments.stop();
  }

  lastUserMessageConfig(): ChatConfig | null {
    return lastUserMessageConfig(this.thread.view.messages);
  }

  supportedModelId(id: string): string {
    const { modelPreferences } = this.runtime;
    return modelPreferences.modelForId(id) ? id : modelPreferences.getDefaultModelId();
  }

  /** The main input follows the last message, else the thread, until the user chooses. */
  @action syncInputConfigFromHierarchy() {
    const row = this.thread.threadRow;
    const config = this.lastUserMessageConfig();
    const mode = config?.mode ?? row?.mode;
    if (mode) this.input.loadMode(normalizeThreadMode(mode));
    const { modelPreferences } = this.runtime;
    const modelId = modelIdOfConfig(config) ?? row?.model_id;
    this.input.loadModelId(
      modelId ? this.supportedModelId(modelId) : modelPreferences.getDefaultModelId(),
    );
  }

  ensureInputModelSupported() {
    this.input.setModelId(this.supportedModelId(this.input.selectedModelId));
  }

  /** Sends the main input, or opens it when it is nothing but a web address. */
  async submitComposer(prefill = ""): Promise<boolean> {
    const { input, runtime, thread } = this;
    const typed = input.submitText.trim() ? input.submitText : prefill;
    if (!input.hasFiles && needsTopLevelDomains(typed)) await loadTopLevelDomains();

    if (!this.mayBegin()) return false;
    const refused = input.submitText.trim() || prefill.trim();
    if (!runtime.session.isLoggedIn) return this.refuse("auth_required", refused);
    if (!thread.threadId) return false;
    if (!runtime.space.currentSpaceId) return this.refuse("no_space", refused);
    if (prefill.trim() && !input.submitText.trim()) input.setText(prefill);
    if (!input.hasContent) return false;

    const url = input.hasFiles ? null : explicitUrlFor(input.submitText);
    if (url) return this.open(url);
    if (!this.hasTypedEdit) this.cancelAnyActiveMode();
    // While a message is edited, what the main input sends takes its place.
    const editedId = this.editingMessageId;
    const isSent = await this.send(input.submitText.trim(), {});
    if (isSent && editedId) this.cancelEditMessage(editedId);
    return isSent;
  }

  /** Sends a text that the user has not typed; what the main input holds stays. */
  async sendMessage(text: string, options: { onAuthRequired?(): void } = {}): Promise<void> {
    const { session, space, utils } = this.runtime;
    if (!this.mayBegin() || !this.thread.threadId || !space.currentSpaceId) return;
    if (utils.isOnline() && session.isLoggedIn) {
      await this.send(text, { text, files: [] });
      return;
    }
    this.refuse(utils.isOnline() ? "auth_required" : "offline", text);
    this.refusedText = text;
    if (utils.isOnline()) options.onAuthRequired?.();
  }

  @action dismissError() {
    const { stream, threadId } = this.thread;
    this.input.dismissError();
    this.refusedText = null;
    stream.session.preStreamError = null;
    stream.session.storage.clearPreStreamError(threadId);
  }

  /** Runs a stored message again. Where nothing was stored, sends what was refused, or else the box. */
  @action async retryLastMessage(): Promise<void> {
    const { input, runtime, thread } = this;
    const messageId = thread.stream.session.preStreamError?.userMessageId;
    const failedText = input.lastFailedContent;
    const { refusedText } = this;
    // The failed text may be nowhere else.
    if (!runtime.space.currentSpaceId) return;
    this.dismissError();
    if (messageId) await this.rerun(messageId);
    else if (refusedText !== null) await this.sendMessage(refusedText);
    else if (failedText !== null) await this.submitComposer(input.hasContent ? "" : failedText);
  }

  private mayBegin(): boolean {
    if (this.sendBlocked) return false;
    const { isLoading } = this.thread.operations.undo;
    if (isLoading) this.input.setError(t`Wait for the file changes to finish.`);
    return !isLoading;
  }

  @action private refuse(code: "auth_required" | "no_space" | "offline", text: string): false {
    this.thread.stream.session.preStreamError = { code, message: "" };
    this.refusedText = null;
    this.input.setLastFailedContent(text);
    return false;
  }

  private async open(url: string): Promise<boolean> {
    const { submitText } = this.input;
    this.input.reset();
    try {
      const incognito = this.thread.threadRow?.visibility === "incognito";
      await this.runtime.panes.navigation.smartOpenUrl(url, { incognito });
      return true;
    } catch {
      this.input.restore(submitText, [], null);
      return false;
    }
  }

  @action private async send(text: string, options: StartTurnOptions): Promise<boolean> {
    const { input, thread } = this;
    const { undo } = thread.operations;
    const wasUndone = undo.isActive;
    this.refusedText = null;
    input.setError(null);
    thread.stream.session.preStreamError = null;
    input.setLastFailedContent(text);
    this.ensureInputModelSupported();
    try {
      if (!(await thread.startTurn(options))) return false;
    } catch (error) {
      console.warn("[composer] not sent:", error);
      input.setError(t`Couldn't send your message. Try again.`);
      input.setLastFailedContent(text);
      return false;
    }
    if (wasUndone) undo.finish();
    input.setLastFailedContent(null);
    return true;
  }

  private rerun(messageId: string): Promise<void> {
    const { modelPreferences, send } = this.runtime;
    const modelId = this.supportedModelId(this.input.selectedModelId);
    return send.retry(messageId, {
      modelId,
      effort: modelPreferences.effortFor(modelId) ?? undefined,
      costTier: modelPreferences.costTierFor(modelId) ?? undefined,
    });
  }
}
