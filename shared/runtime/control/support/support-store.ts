import { t } from "@lingui/core/macro";
import { action, observable, reaction } from "mobx";
import { textOf } from "../../../json.ts";
import { mentionMarkdownLink, mentionUrl } from "../../../url/mention-links.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { readBody } from "../../ground/api/responses.ts";
import { watchForOtherWork } from "../../ground/page/focus.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import { LatePart } from "../../ground/stores/late-part.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import { KeptText } from "../../ground/unsent/kept-text.ts";
import type { SupportMessenger } from "./support-messenger.ts";

/** Each user has one draft. */
const draftId = "new";
/** The form is gone before the messenger comes. */
const messengerDelayMs = 600;

/** The form in which a user reports an issue, and the messenger in which the answer comes. */
export class SupportStore implements RuntimeModule {
  @observable accessor isReportOpen = false;
  @observable accessor isSubmitting = false;
  /** Closing the form leaves it; only a report that has arrived and a log-out take it away. */
  private readonly draft: KeptText;
  private readonly messenger: LatePart<SupportMessenger>;
  private messengerTimer: ReturnType<typeof setTimeout> | undefined;
  private stopWatching: Disposer | undefined;

  constructor(private readonly runtime: AppRuntime) {
    this.draft = new KeptText(runtime, "reports");
    this.messenger = new LatePart(async () => {
      const { SupportMessenger } = await import("./support-messenger.ts");
      return new SupportMessenger(runtime);
    });
  }

  init() {
    this.stopWatching = reaction(
      () => this.runtime.session.user?.id,
      () => this.forgetUser(),
    );
  }

  close() {
    this.stopWatching?.();
    this.forgetUser();
  }

  get reportBody(): string {
    return this.draft.text;
  }

  @action openReport() {
    if (!this.runtime.session.user) return;
    this.draft.open(draftId);
    this.isReportOpen = true;
  }

  @action closeReport() {
    this.isReportOpen = false;
    this.draft.close();
    this.runtime.mentions.reset();
  }

  /** Below what the user has written already. */
  prefillThreadReport(threadId: string, title: string) {
    const label = title.trim() || t`Untitled`;
    const url = mentionUrl({ id: threadId, type: "thread", threadId, label });
    const complaint = t`I want to complain about this thread`;
    const line = `${complaint} ${mentionMarkdownLink({ label, url })}`;
    this.draft.open(draftId);
    if (!this.reportBody.includes(line)) {
      this.setReportBody([this.reportBody.trimEnd(), line].filter(Boolean).join("\n"));
    }
  }

  setReportBody(text: string) {
    this.draft.set(text);
  }

  async submitReport(message = this.reportBody): Promise<void> {
    if (!message.trim() || this.isSubmitting) return;
    const { api, session, toast } = this.runtime;
    const { reportBody } = this;
    const userId = session.user?.id;
    this.setSubmitting(true);
    try {
      const response = await api.rpc.post("/support/report", { json: { message } });
      if (!response.ok) return void toast.error(t`Failed to send report. Try again`);
      const conversationId = textOf((await readBody(response)).conversationId);
      if (session.user?.id !== userId) return;
      this.draft.onSent(draftId, reportBody);
      if (this.isReportOpen && !this.reportBody) this.closeReport();
      this.messengerTimer = setTimeout(() => void this.followUp(conversationId), messengerDelayMs);
    } catch {
      toast.error(t`Network error. Check your connection`);
    } finally {
      this.setSubmitting(false);
    }
  }

  /** Without a messenger, the form is the way to ask. Neither takes the keyboard from who has gone on by then. */
  async openChat(): Promise<void> {
    const endWatch = watchForOtherWork();
    const isShown = await this.showMessenger();
    const isElsewhere = endWatch();
    if (isShown) {
      if (!isElsewhere) this.messenger.current?.takeKeyboard();
    } else if (isElsewhere) this.offerReport();
    else this.openReport();
  }

  private offerReport() {
    const write = () => this.openReport();
    this.runtime.toast.custom({
      message: t`Support can't be reached right now`,
      duration: 0,
      actions: [{ id: "report", label: t`Write a report`, primary: true, onClick: write }],
    });
  }

  private async followUp(conversationId: string | undefined) {
    if (!(await this.showMessenger(conversationId))) this.runtime.toast.success(t`Report sent`);
  }

  /** Answers whether it has come into view. */
  private async showMessenger(conversationId?: string): Promise<boolean> {
    const messenger = await this.messenger.open().catch(() => null);
    return (await messenger?.show(conversationId)) ?? false;
  }

  @action private setSubmitting(isSubmitting: boolean) {
    this.isSubmitting = isSubmitting;
  }

  private forgetUser() {
    clearTimeout(this.messengerTimer);
    this.messenger.close();
    if (this.isReportOpen) this.closeReport();
  }
}
