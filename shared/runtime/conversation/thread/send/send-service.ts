import { t } from "@lingui/core/macro";
import { action, observable, reaction } from "mobx";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { MissingCodeError } from "../../../ground/page/fetch-code.ts";
import { keepTrying } from "../../../ground/page/keep-trying.ts";
import { whenIdle } from "../../../ground/page/when-idle.ts";
import { Disposers } from "../../../ground/stores/disposers.ts";
import type { RuntimeModule } from "../../../ground/stores/runtime-module.ts";
import { lateCode, loadLateCode } from "../../../load-late-code.ts";
import type { ComposerInput } from "../../composer/composer-input.ts";
import type { MessageIntake } from "./message-intake.ts";
import { Outbox } from "./outbox.ts";
import type { PendingSend, PendingSendFile, RerunParams } from "./pending-send.ts";
import type { SendPipeline } from "./send-pipeline.ts";
import type { SendingTab, SendingThread } from "./sending-thread.ts";

/**
 * Knows the messages that are on their way. `MessageIntake` takes them out of their inputs at once, and `SendPipeline`
 * does the rest. Its code comes when the start is over; until then the outbox has them.
 */
export class SendService implements RuntimeModule {
  /** By message id; only those of the user who is signed in. */
  readonly pendingSends = observable.map<string, PendingSend>({}, { deep: false });
  /** Resolves when this page knows what earlier ones have left unsent. */
  recovery: Promise<void> = Promise.resolve();
  private intake: MessageIntake | null = null;
  private openPipeline: SendPipeline | null = null;
  private arrival: Promise<void> | null = null;
  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {}

  init() {
    const userId = () => this.runtime.session.user?.id;
    this.disposers.add(reaction(userId, (id) => this.changeUser(id), { fireImmediately: true }));
  }

  @action close() {
    this.disposers.dispose();
    this.pendingSends.clear();
  }

  /** Only an open thread sends, so the intake is downloaded with the first one, which hands it in. */
  adoptIntake(Intake: typeof MessageIntake): MessageIntake {
    this.intake ??= new Intake(this.runtime);
    return this.intake;
  }

  /**
   * Sends what an input holds, by default the thread's main one. Answers once the message is stored, or waits in the
   * outbox for the code that does it; when it can't be stored, it throws, and the input has its content back.
   */
  async submit(threadId: string, spaceId: string, source?: ComposerInput): Promise<boolean> {
    const { syncStatus } = this.runtime;
    if (syncStatus.isPausing) syncStatus.retryConnection();
    const taken = await this.intake?.take(threadId, spaceId, source);
    if (!taken) return false;
    if (lateCode()) {
      await this.pipeline.store(taken);
      return true;
    }
    this.whenCodeIsThere()
      .then(() => this.pipeline.store({ ...taken, refill: undefined }))
      .catch((error) => console.warn("[send] a message waits for the next start:", error));
    return true;
  }

  /** With `rerun`, a message that is not marked as failed is run from the row that the service has. */
  async retry(messageId: string, rerun?: RerunParams): Promise<void> {
    if (!lateCode()) await this.whenCodeIsThere();
    await this.pipeline.retry(messageId, rerun);
  }

  /** Goes on with a message that an earlier page has left. */
  resume(messageId: string) {
    const pending = this.pendingSends.get(messageId);
    if (pending) void this.pipeline.resume(pending);
  }

  /** Whether this page has the message in hand. One that says "uploading" without that has failed. */
  hasPending(messageId: string): boolean {
    const pending = this.pendingSends.get(messageId);
    return pending !== undefined && !pending.isRestored;
  }

  /** Missing once it is sent or replaced, be it by another window that has found it in the outbox. */
  @action stillPending(messageId: string): PendingSend | undefined {
    const pending = this.pendingSends.get(messageId);
    const isLeft = pending && new Outbox(this.runtime, pending.userId).get(messageId);
    if (!isLeft) this.pendingSends.delete(messageId);
    return isLeft && pending;
  }

  /** Asks the outbox, which knows before the page has taken up what an earlier one left. */
  isRefusedEdit(messageId: string): boolean {
    const userId = this.runtime.session.user?.id;
    const pending = userId ? new Outbox(this.runtime, userId).get(messageId) : undefined;
    return pending?.edit !== undefined && pending.status === "failed";
  }

  pendingFilesFor(messageId: string): readonly PendingSendFile[] {
    return this.pendingSends.get(messageId)?.files ?? [];
  }

  getThreadTab(threadId: string): SendingTab | null {
    const tabs = this.runtime.panes.tabStores.map((store) => store.getThreadTab(threadId));
    // Both panes may hold the thread, and one of them at rest.
    return (
      tabs.find((tab) => tab?.content?.isActiveTab) ?? tabs.find((tab) => tab?.content) ?? null
    );
  }

  getThread(threadId: string): SendingThread | null {
    return this.getThreadTab(threadId)?.content ?? null;
  }

  @action setPending(pending: PendingSend) {
    new Outbox(this.runtime, pending.userId).put(pending);
    if (pending.userId !== this.runtime.session.user?.id) return;
    this.pendingSends.set(pending.messageId, pending);
  }

  /** Also deletes the files that were kept for it. */
  @action dropPending({ messageId, userId, files }: PendingSend) {
    this.pendingSends.delete(messageId);
    new Outbox(this.runtime, userId).remove(messageId);
    for (const { id } of files) void this.runtime.files.deleteLocalFiles(id);
  }

  /** Messages, drafts and their files go when the account's database does, and at no other time. */
  forgetUnsent(userId: string): Promise<void> {
    this.runtime.unsent.forgetUser(userId);
    return this.runtime.files.forgetUnsent(userId);
  }

  private get pipeline(): SendPipeline {
    const code = lateCode();
    if (!code) throw new Error("Nothing is sent before its code has come.");
    this.openPipeline ??= new code.SendPipeline(this.runtime);
    return this.openPipeline;
  }

  /** Takes as long as it takes. Messages may wait for it, so the user hears when only a reload helps. */
  private whenCodeIsThere(): Promise<void> {
    this.arrival ??= new Promise((resolve) => {
      const { toast } = this.runtime;
      let notice: string | undefined;
      const stop = keepTrying(async () => {
        await loadLateCode().catch(({ remedy, message }: MissingCodeError) => {
          if (remedy !== "reload") return;
          const reload = { id: "reload", label: t`Reload`, onClick: () => location.reload() };
          notice ??= toast.custom({ type: "error", message, duration: 0, actions: [reload] });
        });
        if (!lateCode()) return;
        stop();
        if (notice) toast.dismiss(notice);
        resolve();
      });
      this.disposers.add(stop);
    });
    return this.arrival;
  }

  @action private changeUser(userId: string | undefined) {
    this.pendingSends.clear();
    if (!userId) return;
    if (!lateCode()) this.disposers.add(whenIdle(() => void loadLateCode().catch(() => {})));
    this.recovery = this.recover(userId).catch((error) => {
      console.warn("[send] unsent messages wait for the next start:", error);
    });
  }

  private async recover(userId: string): Promise<void> {
    const { session, unsent } = this.runtime;
    await unsent.readBack(userId);
    if (session.user?.id !== userId) return;
    const left = new Outbox(this.runtime, userId).all();
    if (left.every(({ messageId }) => this.pendingSends.has(messageId))) return;
    if (!lateCode()) await this.whenCodeIsThere();
    if (session.user?.id === userId) await lateCode()?.recoverOutbox(this.runtime, userId);
  }
}
