import { t } from "@lingui/core/macro";
import { action, computed, observable, when } from "mobx";
import { titleOf } from "../../../sync/text-previews.ts";
import type { NewTabConfig } from "../../../types/tab-config.ts";
import { findMarkdownLinks } from "../../../url/markdown-links.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import {
  type ComposerAttachment,
  ComposerInput,
  contentWithout,
} from "../../conversation/composer/composer-input.ts";
import { ThreadDrafts } from "../../conversation/thread/tab/thread-drafts.ts";
import { failureText } from "../../ground/api/failure-text.ts";
import type { TabIcon } from "../../ground/icons/tab-icon.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import { threadRequestOf } from "../tabs/thread-request.ts";
import { draftNameIn } from "./left-draft.ts";
import type { PromptCategory } from "./starters/prompt-categories.ts";
import { type NewTabSubmitContext, submitContextOf } from "./submit-context.ts";

/**
 * A conversation that has not begun: a text box, whose first message makes the thread. It outlives its
 * view. What only the view needs comes with that: `NewTabComposer` and `NewTabStarters`.
 */
export class NewTabStore {
  readonly type = "new";
  readonly tabIcon: TabIcon = { kind: "brand" };
  readonly input: ComposerInput;
  readonly context: NewTabSubmitContext;
  readonly allowIncognito: boolean;
  /** The draft of the chat column: no starters, no suggestions, no addresses. */
  readonly conversationOnly: boolean;
  readonly previewComputerLanding: boolean;
  @observable accessor incognitoOverride: boolean | null;
  /** The message of a link. Whoever made that may want something else than the user. */
  @observable accessor proposal: string | null;
  @observable accessor selectedStarterId: PromptCategory | null = null;

  /** What the program has put into the box. */
  private readonly offeredText: string;
  private isSending = false;
  /** Where the box is kept like the draft of a thread. */
  private kept: { drafts: ThreadDrafts; name: string; stop: Disposer } | null = null;

  constructor(
    readonly id: string,
    options: NewTabConfig,
    readonly runtime: AppRuntime,
    given: { input?: ComposerInput; context?: NewTabSubmitContext } = {},
  ) {
    this.input = given.input ?? new ComposerInput();
    this.context = given.context ?? submitContextOf(runtime, id);
    this.allowIncognito = options.allowIncognito !== false;
    this.conversationOnly = options.conversationOnly === true;
    this.previewComputerLanding = options.computerLanding === true;
    this.incognitoOverride = this.allowIncognito ? (options.incognito ?? null) : null;
    this.proposal = options.proposal || null;
    this.offeredText = (options.input?.isOffered && options.input.text) || "";
    const texts = [this.input.submitText, options.input?.text];
    this.input.setText(texts.filter(Boolean).join("\n\n"));
  }

  /** Takes up what was left unsent in the open space, and keeps the box from then on. */
  keepInput() {
    const drafts = new ThreadDrafts(this.runtime);
    const name = draftNameIn(this.runtime);
    const stop = drafts.followInput(name, this.input, this.id, this.offeredText);
    this.kept = { drafts, name, stop };
  }

  /** Puts the content of another box in front of its own. */
  takeOver(other: ComposerInput) {
    const { input } = this;
    input.restore(other.submitText, other.pendingFiles, null);
    if (other.modelExplicit) input.setModelId(other.selectedModelId);
    if (other.modeExplicit) input.setModeFromPeer(other.mode);
  }

  dispose() {
    this.kept?.stop();
  }

  get config(): NewTabConfig {
    return this.incognito ? { type: "new", incognito: true } : { type: "new" };
  }

  get supportsBrowse(): boolean {
    return this.runtime.canBrowse;
  }

  get title(): string {
    return this.supportsBrowse ? t`New tab` : t`New`;
  }

  get displayTitle(): string {
    return this.title;
  }

  get tabSubtitle(): string {
    return t`New tab`;
  }

  get hasContent(): boolean {
    return this.input.hasContent;
  }

  @computed get isBlank(): boolean {
    return this.input.text.trim() === "";
  }

  get isComputerManaged(): boolean {
    return this.previewComputerLanding || this.runtime.session.isLoggedInAsComputer;
  }

  get incognito(): boolean {
    return this.allowIncognito && (this.incognitoOverride ?? this.runtime.incognito.enabled);
  }

  @action setIncognito(enabled: boolean) {
    if (!this.allowIncognito) return;
    this.incognitoOverride = enabled;
    this.runtime.incognito.setEnabled(enabled);
  }

  toggleIncognito() {
    this.setIncognito(!this.incognito);
  }

  @action takeProposal() {
    const { input, proposal } = this;
    this.proposal = null;
    if (!proposal) return;
    input.setText([input.submitText, proposal].filter(Boolean).join("\n\n"));
    input.requestFocusEnd();
  }

  @action dismissProposal() {
    this.proposal = null;
    this.input.requestFocusEnd();
  }

  cycleThreadMode() {
    this.input.cycleMode();
  }

  /**
   * Makes the thread and sends the message, by default with every file of the box. Whatever else the
   * box holds goes on in that of the thread. Never rejects: a toast tells of a failure.
   */
  async createThread(message: string, fileIds = this.input.pendingFiles.map(({ id }) => id)) {
    const { input, runtime } = this;
    const { openScope } = runtime.panes;
    if (this.isSending) return;
    this.isSending = true;
    // A picture that is being prepared is finished in this box and in no other.
    const prepared = () => when(() => !input.isPreparingFiles);
    if (input.isPreparingFiles) await prepared();
    const files = input.pendingFiles.filter(({ id }) => fileIds.includes(id));
    const isWanted = (message || files.length > 0) && openScope === runtime.panes.openScope;
    const threadInput = isWanted && (await this.startThread(message, files));
    this.isSending = false;
    if (!threadInput) return;

    await prepared();
    const added = contentWithout(input.content, { text: message, files });
    if (added.text || added.files.length > 0) threadInput.restore(added.text, added.files, null);
  }

  /** Answers the box of the thread if its tab has opened: that has the message, whatever came of it. */
  private async startThread(message: string, files: ComposerAttachment[]) {
    const { input, kept, runtime } = this;
    const visibility = this.incognito ? "incognito" : "private";
    const title = this.titleFor(message);
    const request = { ...threadRequestOf(input, title), message, files, visibility } as const;
    const threadInput = () =>
      runtime.panes.tabStores
        .map((list) => list.getThreadTab(request.threadId)?.composerStore)
        .find(Boolean);
    // At once, or a reload or the next new conversation would offer the message a second time.
    const stopWaiting = when(
      () => Boolean(threadInput()),
      () => {
        kept?.drafts.forgetInput(kept.name, input);
        if (visibility === "incognito") runtime.incognito.setEnabled(false);
      },
    );
    // What was said for this conversation, and has no text yet, goes on with it.
    if (kept) runtime.audio.renameDraft(kept.name, request.threadId);
    await this.context
      .onTabConvert(request)
      .catch((error) => runtime.toast.error(failureText(error)));
    stopWaiting();
    const opened = threadInput();
    if (kept && !opened) runtime.audio.renameDraft(request.threadId, kept.name);
    return opened;
  }

  /** By the user's own words. Undefined leaves it to the service; what the program offers as a link names the subject. */
  private titleFor(message: string): string | undefined {
    const { offeredText } = this;
    const isLink = findMarkdownLinks(offeredText).length > 0;
    if (!offeredText || isLink || !message.startsWith(offeredText)) return undefined;
    return titleOf(message.slice(offeredText.length)) || undefined;
  }
}
