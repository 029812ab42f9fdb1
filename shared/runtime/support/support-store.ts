/*
 * Sends a user's report to the service and then leads them to the conversation in which it is
 * answered. The text lives in a kept draft, and is cleared only after the service has accepted it.
 * The messenger is booted on first need with a token fetched for the current user. A change of
 * user or closing the store ends all of this through forgetUser, and code that has waited for the
 * service compares the user's id again before it goes on.
 */
import { t } from "@lingui/core/macro";
import { action, observable, reaction } from "mobx";
import { textOf } from "../../json.ts";
import { toError } from "../../to-error.ts";
import { mentionMarkdownLink, mentionUrl } from "../../url/mention-links.ts";
import { readBody } from "../api/responses.ts";
import type { AppRuntime } from "../app-runtime.ts";
import type { Disposer } from "../disposers.ts";
import type { RuntimeModule } from "../runtime-module.ts";
import { KeptText } from "../unsent/kept-text.ts";
import { noopSupportMessenger, type SupportMessenger } from "./support-messenger.ts";

/** Each user has one draft. */
const draftId = "new";

/** The form in which a user reports an issue, and the messenger in which the answer comes. */
export class SupportStore implements RuntimeModule {
  /** The form is gone before the messenger comes. */
  static readonly messengerDelayMs = 600;

  @observable accessor isReportOpen = false;
  @observable accessor isSubmitting = false;
  intercom: SupportMessenger = noopSupportMessenger;

  /** The messenger knows who the current user is. */
  private booted = false;
  /** Closing the form leaves it; only a report that has arrived and a log-out take it away. */
  private readonly draft: KeptText;
  /**
   * Pending between an accepted report and the messenger; forgetUser cancels it so that it does
   * not open for the next user.
   */
  private messengerTimer: ReturnType<typeof setTimeout> | undefined;
  private stopWatching: Disposer | undefined;

  constructor(private readonly runtime: AppRuntime) {
    this.draft = new KeptText(runtime, "reports");
  }

  init() {
    // Watches the id alone, so a changed email or name does not shut the messenger down.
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
    // A title of nothing but blanks would leave the link without a label.
    const label = title.trim() || t`Untitled`;
    const url = mentionUrl({ id: threadId, type: "thread", threadId, label });
    const complaint = t`I want to complain about this thread`;
    const line = `${complaint} ${mentionMarkdownLink({ label, url })}`;
    // The draft has to be open before its text is read, or the line could not be put below what
    // was kept. The form itself is not shown by this.
    this.draft.open(draftId);
    // Asking twice for the same thread adds its line once. An empty draft is filtered out below,
    // so the text does not begin with a line break.
    if (!this.reportBody.includes(line)) {
      this.setReportBody([this.reportBody.trimEnd(), line].filter(Boolean).join("\n"));
    }
  }

  setReportBody(text: string) {
    this.draft.set(text);
  }

  async submitReport(message = this.reportBody): Promise<void> {
    // The flag is set before the first await, so a second click finds it and sends nothing.
    if (!message.trim() || this.isSubmitting) return;
    const { api, session, toast } = this.runtime;
    // Text and user are noted before the request, because both may change until the answer comes.
    const { reportBody } = this;
    const userId = session.user?.id;
    this.setSubmitting(true);
    try {
      const response = await api.rpc.post("/support/report", { json: { message } });
      // The draft and the form are left as they are, so the user can send the same text again.
      if (!response.ok) return void toast.error(t`Failed to send report. Try again`);
      const conversationId = textOf((await readBody(response)).conversationId);
      // The draft and the messenger now belong to somebody else, and the timer must not be started
      // for them.
      if (session.user?.id !== userId) return;
      // Takes the text that was sent, so that a report begun meanwhile is not cleared with it.
      this.draft.onSent(draftId, reportBody);
      // A form that has new text in it stays open.
      if (this.isReportOpen && !this.reportBody) this.closeReport();
      const followUp = () => void this.followUp(conversationId);
      this.messengerTimer = setTimeout(followUp, SupportStore.messengerDelayMs);
    } catch {
      toast.error(t`Network error. Check your connection`);
    } finally {
      // Runs after the early returns too; otherwise no further report could be sent.
      this.setSubmitting(false);
    }
  }

  openChat(): Promise<void> {
    return this.showIntercom();
  }

  /** Without a messenger, the form is the way to ask. */
  async showIntercom(): Promise<void> {
    if (await this.tryBootIntercom()) this.intercom.show();
    else this.openReport();
  }

  async showIntercomConversation(conversationId: string): Promise<void> {
    // Unlike showIntercom this does not fall back on the form, which could not show an existing
    // conversation.
    if (await this.tryBootIntercom()) this.intercom.showConversation(conversationId);
  }

  /** Answers whether the messenger can be shown. */
  async tryBootIntercom(): Promise<boolean> {
    const { env, server, session, space } = this.runtime;
    const { user } = session;
    // With nothing to boot, the form need not wait for the service.
    if (this.intercom === noopSupportMessenger) return false;
    // Answers true if the messenger is already booted, and false if there is no user or the
    // service cannot be reached. In neither case is a token fetched.
    if (this.booted || !user || !server.reachable) return this.booted;
    const userJwt = await this.fetchMessengerToken();
    // The token was asked for the earlier user; booting with it now would show their conversations
    // to the next.
    if (!userJwt || session.user?.id !== user.id) return false;
    const { id: userId, email = "" } = user;
    const { id: spaceId, name: spaceName } = space.currentSpace ?? {};
    // The email serves as the name too. Without an open space, both space fields are undefined.
    this.intercom.boot({ userId, email, name: email, userJwt, spaceId, spaceName, env });
    this.booted = true;
    return true;
  }

  private async followUp(conversationId: string | undefined) {
    // The report has arrived either way, so without a messenger a toast confirms it. An answer
    // without a conversation id still opens the messenger.
    if (!(await this.tryBootIntercom())) this.runtime.toast.success(t`Report sent`);
    else if (conversationId) this.intercom.showConversation(conversationId);
    else this.intercom.show();
  }

  private async fetchMessengerToken(): Promise<string | null> {
    // A refused request, an empty token and a lost connection all end as null with a warning, so
    // callers need only one check.
    try {
      const response = await this.runtime.api.rpc.get("/support/messenger-jwt");
      if (!response.ok) throw new Error(`HTTP ${response.status}`);
      const token = textOf((await readBody(response)).token);
      if (!token) throw new Error("empty token in response");
      return token;
    } catch (error) {
      const reason = toError(error).message;
      console.warn("[support] Intercom messenger JWT unavailable, skipping boot:", reason);
      return null;
    }
  }

  @action private setSubmitting(isSubmitting: boolean) {
    this.isSubmitting = isSubmitting;
  }

  /**
   * The timer goes first, and booted is cleared so that the next user gets a boot of their own.
   * Closing the form also closes the draft and resets the mentions.
   */
  private forgetUser() {
    clearTimeout(this.messengerTimer);
    this.booted = false;
    this.intercom.shutdown();
    if (this.isReportOpen) this.closeReport();
  }
}
