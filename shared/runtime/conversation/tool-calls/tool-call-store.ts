/*
 * Derives what a row shows for a tool call from the call's latest segment. A new segment replaces
 * the old one through `updateSegment`, and the computed getters follow: the parsed body comes
 * first, and the choice of view, the picture and the badge build on it. State that the segment
 * cannot give is kept beside it, such as image loading, the live view's controller and the time a
 * question was first seen. Rows share the store by pairing `retain` with `release`, and some time
 * after the last release it leaves its map.
 */
import { t } from "@lingui/core/macro";
import { action, computed, observable, observableRef } from "mobx";
import { attempt } from "../../../attempt.ts";
import { isRecord, recordOf, textOf } from "../../../json.ts";
import { automationNamesFromToolCall } from "../../../tools/automation-names.ts";
import type { ChildThread } from "../../../tools/child-thread-display.ts";
import { labelText, type ToolLabelContext, trimmedText } from "../../../tools/label-text.ts";
import { type ToolCallBadge, toolCallBadge } from "../../../tools/tool-call-badge.ts";
import {
  type ToolCallBody,
  terminalCommandOf,
  toolCallBody,
} from "../../../tools/tool-call-body.ts";
import { nonBlankField, normalizeToolInput } from "../../../tools/tool-input.ts";
import { questionTitleOf } from "../../../tools/tool-labels.ts";
import type { JsonRecord, RequiredAction, RequiredActionButton } from "../../../types/chat.ts";
import type { TabConfig } from "../../../types/tab-config.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import {
  type PlanChecklistItem,
  planChecklistItems,
} from "../../files/open-file/plans/plan-checklist.ts";
import { parseTabOpenInput } from "../../workspace/tabs/config/tab-config-schemas.ts";
import {
  assigneeViewFor,
  buttonsOf,
  defaultNegativeButtonFor,
  hasActionTimer,
  primaryButtonOf,
  type RequiredActionAssigneeView,
} from "../thread/operations/required-action.ts";
import {
  isActiveToolCall,
  isRunningToolCall,
  type ToolCallSegment,
} from "../thread/records/segments.ts";
import { type AutomationCard, automationCardFor } from "./cards/automation-card.ts";
import { isFileEditToolCall } from "./cards/file-edit-card.ts";
import {
  type LiveSessionCard,
  LiveSessionCardController,
  liveSessionCardFor,
} from "./cards/live-session-card.ts";
import { lookup, spaceLabelContext } from "./label-context.ts";
import { type ToolBodyView, type ToolResultView, toolResultView } from "./result-view.ts";
import { completeTabOpenInput } from "./tab/tab-open-input.ts";
import { ToolCallImage } from "./tool-call-image.ts";

type ImageCardState = "none" | "generating" | "loading" | "ready" | "error";

/** What a call's store learns from its thread. A transcript without a thread gives only the runtime. */
export interface ToolCallContext {
  runtime: AppRuntime;
  getChildThreads?(): readonly ChildThread[];
  getAutomationNames?(): ReadonlyMap<string, string>;
  getThreadTitles?(): ReadonlyMap<string, string | null>;
  /** When each question was first seen. It outlives the stores, so that no countdown starts anew. */
  askedAt?: Map<string, number>;
}

/** All that the rows of one tool call show. They share it, and keep it up to date by `updateSegment`. */
export class ToolCallStore {
  /** A row that scrolls out of sight and back within this time finds its picture and live view again. */
  static readonly releaseDelayMs = 5000;

  /**
   * Tracked by reference: a new segment is noticed, a change inside the old one is not. Updates
   * therefore have to come in as new objects.
   */
  @observableRef accessor tc: ToolCallSegment;
  @observableRef accessor popupAnchor: Element | null = null;
  @observable accessor imgLoaded = false;
  @observable accessor imgError = false;
  /**
   * Set once a failed load has been answered with a new address, so that the next failure is
   * final.
   */
  @observable accessor retried = false;
  readonly runtime: AppRuntime;
  readonly formatCtx: ToolLabelContext;
  /** The map that the store leaves when nobody needs it any more. */
  owningMap: Map<string, ToolCallStore> | null = null;

  private readonly image: ToolCallImage;
  /**
   * The thread's map if there is one, so a store made later for the same call goes on with the
   * same countdown.
   */
  private readonly askedAt: Map<string, number>;
  /**
   * How many `retain` calls have not been matched by a `release`. At zero the store may leave its
   * map.
   */
  protected userCount = 0;
  private releaseTimer: ReturnType<typeof setTimeout> | undefined;
  /**
   * Kept across segments, as it holds the state of the live view that the segment knows nothing
   * of.
   */
  private controller: LiveSessionCardController | null = null;

  constructor(
    tc: ToolCallSegment,
    protected readonly context: ToolCallContext,
  ) {
    this.runtime = context.runtime;
    // Gets this store before `tc` is set. That works because the constructor just keeps the
    // reference, and `body` is read later.
    this.image = new ToolCallImage(context.runtime, this);
    this.tc = tc;
    // Without a thread the map belongs to this store alone, and the countdown lasts no longer than
    // the store.
    this.askedAt = context.askedAt ?? new Map();
    // Names of automations have several sources: the call itself, the thread and the space, in
    // this order. They are passed as functions, so they can be read after construction, when `tc`
    // has changed.
    this.formatCtx = Object.assign(spaceLabelContext(context.runtime), {
      threadTitles: lookup(context.getThreadTitles),
      automationNames: lookup(
        () => automationNamesFromToolCall(this.tc),
        context.getAutomationNames,
        () => this.runtime.automations.automationNameMap,
      ),
    });
    // A store may be made for a call that is already asking, with no update to follow.
    this.noteQuestion();
  }

  @action updateSegment(tc: ToolCallSegment) {
    // Must come first, since noting the question reads it from `tc`.
    this.tc = tc;
    this.noteQuestion();
  }

  @action setPopupAnchor(element: Element | null) {
    this.popupAnchor = element;
  }

  retain() {
    this.userCount++;
    // A row that comes back within the delay keeps the store, with its loaded picture and its live
    // view.
    this.cancelRelease();
  }

  release() {
    // Stops at zero, so a release too many does not spoil the next `retain`: from 0 it stays 0,
    // then goes to 1, not from -1 to 0.
    this.userCount = Math.max(0, this.userCount - 1);
    const map = this.owningMap;
    // A store that is in no map has nothing to leave, so no timer is started.
    if (this.userCount > 0 || !map) return;
    // A repeated release at zero starts the delay anew instead of leaving two timers running.
    this.cancelRelease();
    this.releaseTimer = setTimeout(() => {
      // Another store may have taken the id during the delay, and deleting by id alone would
      // remove that one.
      if (map.get(this.tc.id) === this) map.delete(this.tc.id);
    }, ToolCallStore.releaseDelayMs);
  }

  cancelRelease() {
    clearTimeout(this.releaseTimer);
  }

  get isRunning(): boolean {
    return isRunningToolCall(this.tc);
  }

  @computed get badge(): ToolCallBadge {
    const { computerSettings } = this.runtime;
    const computers = { get: (id: string) => computerSettings.computerMap.get(id) };
    return toolCallBadge(this.tc, computers, this.body.errorTitle, this.formatCtx);
  }

  /**
   * Computed, as the badge, the result view, the choice of body and the picture all read it, and
   * the segment is parsed once for them while it is observed.
   */
  @computed get body(): ToolCallBody {
    return toolCallBody(this.tc, this.formatCtx);
  }

  @computed get resultView(): ToolResultView {
    return toolResultView(this.tc, this.body);
  }

  get displayResultText(): string | undefined {
    return this.body.rawDetail;
  }

  @computed get bodyView(): ToolBodyView {
    // The first match wins, so the order is the rule. Searches, child threads and plans keep their
    // own view even after a failure, since they come before the error. A failed file edit is
    // passed over as a diff and falls through to its error, which in turn hides a live view, an
    // embed or a picture.
    const { tc, body, input } = this;
    if (tc.name === "web_search") return { kind: "webSearch" };
    if (startsChildThread(tc)) return { kind: "childThread" };
    if (tc.name === "plan" && input.action === "set") return { kind: "plan" };
    if (isFileEditToolCall(tc) && !body.isError) return { kind: "diff" };
    if (body.errorDetail) return { kind: "error", text: body.errorDetail };
    if (this.liveSessionCard) return { kind: "liveSession" };
    const { embedUrl, isRichMarkdown, markdownContent } = this.resultView;
    if (embedUrl) return { kind: "embed", url: embedUrl };
    if (this.shouldRenderImageCard) return { kind: "media" };
    if (isRichMarkdown && markdownContent) return { kind: "markdown", content: markdownContent };
    // A command is enough for a body: `ls` without output still shows what was run. With neither
    // command nor text the row has no body.
    const command = terminalCommandOf(tc);
    const text = body.rawDetail ?? "";
    return command || text ? { kind: "result", text, command } : { kind: "none" };
  }

  get imagePath(): string | undefined {
    return this.image.path;
  }

  get imageUrl(): string | undefined {
    return this.image.url;
  }

  get imageSourceUrl(): string | undefined {
    return this.image.sourceUrl;
  }

  @computed get imageCardState(): ImageCardState {
    if (!this.imagePath) return "none";
    // Comes before the check for a running call, so a picture that has loaded stays visible while
    // the call goes on.
    if (this.imageUrl && this.imgLoaded) return "ready";
    if (isActiveToolCall(this.tc)) return "generating";
    // Two things can fail: the image element, noted in `imgError`, and the lookup of the address,
    // noted as missing. Until one does, the picture counts as loading.
    return this.imgError || this.image.isMissing ? "error" : "loading";
  }

  get imageCardPlaceholder(): { label: string; shimmer: boolean } | null {
    const state = this.imageCardState;
    if (state === "generating") return { label: t`Generating preview…`, shimmer: true };
    if (state === "loading") return { label: t`Loading preview…`, shimmer: true };
    return state === "error" ? { label: t`Preview unavailable`, shimmer: false } : null;
  }

  get shouldRenderImageCard(): boolean {
    return this.imageCardState !== "none";
  }

  ensureImageUrls() {
    this.image.ensureUrl();
  }

  @action handleImageLoad() {
    this.imgLoaded = true;
  }

  /** An address may have run out, so the first failure gets a new one. */
  @action handleImageError() {
    // On the first failure `retried` is false, so `imgError` stays false and a new address is
    // asked for. On the second it is true, and the error shows.
    this.imgError = this.retried;
    if (this.retried) return;
    this.retried = true;
    this.image.renewUrl();
  }

  @action retryImage() {
    // Clears the flags, so the next failure may renew the address once more. It does not ask for
    // an address itself.
    this.imgLoaded = this.imgError = this.retried = false;
  }

  get isRequiredAction(): boolean {
    return this.tc.status === "awaiting_action";
  }

  get requiredActionTimeoutMs(): number | undefined {
    return this.question?.timeoutMs;
  }

  get requiredActionHasTimer(): boolean {
    return this.question !== null && hasActionTimer(this.question);
  }

  /**
   * Counted from the question's arrival: its `expiresAt` is by the service's clock, and this device's may
   * be minutes off. Not computed, since a cached value would never run out.
   */
  get requiredActionRemainingMs(): number {
    if (!this.requiredActionHasTimer) return 0;
    // Asked at 5,000 with a timeout of 20,000, a question has 13,000 left at 12,000. At 30,000 the
    // sum is -5,000, which is raised to 0. A question not yet noted gets its full time.
    const now = Date.now();
    const askedAt = this.askedAt.get(this.tc.id) ?? now;
    return Math.max(0, askedAt + (this.requiredActionTimeoutMs ?? 0) - now);
  }

  @computed get requiredActionAssigneeView(): RequiredActionAssigneeView {
    const { computer, session } = this.runtime;
    // Without a signed-in user the id is null, and the assignee is judged with that.
    const [userId, labels] = [session.user?.id ?? null, this.formatCtx.computerLabels];
    return assigneeViewFor(this.question?.assignee, computer.deviceComputerId, userId, labels);
  }

  get isRequiredActionInteractive(): boolean {
    return this.isRequiredAction && this.requiredActionAssigneeView.isInteractive;
  }

  @computed get requiredActionDisplay() {
    // Both are needed: the status says that the call waits, but `meta` may hold no usable
    // question.
    if (!this.isRequiredAction || !this.question) return null;
    return {
      title: questionTitleOf(this.tc),
      subtitle: labelText(this.question.description),
      ...this.requiredActionAssigneeView,
    };
  }

  @computed get requiredActionButtons(): RequiredActionButton[] {
    return buttonsOf(this.question);
  }

  get requiredActionPrimaryButton(): RequiredActionButton | undefined {
    return this.question ? primaryButtonOf(this.question) : undefined;
  }

  @computed get requiredActionSecondaryButtons(): RequiredActionButton[] {
    return this.requiredActionButtons.filter(
      (button) => button !== this.requiredActionPrimaryButton,
    );
  }

  @computed get requiredActionDefaultNegative(): RequiredActionButton {
    // An empty question stands in for a missing one, so a caller gets a button in either case.
    return defaultNegativeButtonFor(this.question ?? {});
  }

  get requiredActionTimeoutButton(): RequiredActionButton | undefined {
    // Without a timer no button is offered for a timeout, as none can happen.
    return this.requiredActionHasTimer ? this.requiredActionDefaultNegative : undefined;
  }

  requiredActionButtonVariant(button: RequiredActionButton) {
    // Comes first, so a primary button that destroys something still looks destructive.
    if (button.variant === "destructive") return "destructive";
    return button.id === this.requiredActionPrimaryButton?.id ? "primary" : "secondary";
  }

  @computed get planItems(): PlanChecklistItem[] {
    return planChecklistItems(this.planText ?? "");
  }

  get planMissing(): boolean {
    // Only a finished plan can be missing its text; one that still runs or has failed is not
    // reported as missing.
    return (
      this.bodyView.kind === "plan" && this.tc.status === "success" && this.planText === undefined
    );
  }

  @computed get automationCard(): AutomationCard | null {
    const { automations } = this.runtime;
    // The map goes from id to name, so a name is found by walking its entries. If two automations
    // share a name, the first in the map's order is taken.
    return automationCardFor(
      this.tc,
      (wanted) => [...automations.automationNameMap].find(([, name]) => name === wanted)?.[0],
    );
  }

  @computed get onRowClick(): (() => void) | undefined {
    // No handler at all, rather than one that does nothing, tells the row that it cannot be
    // clicked.
    if (!this.automationCard?.isClickable) return undefined;
    const { targetAutomationId = "", targetThreadId, title } = this.automationCard;
    // The thread goes before the automation, so a run that has one opens what it did there.
    if (targetThreadId) return () => this.navigateToThread(targetThreadId, title);
    return () => this.openAutomation(targetAutomationId);
  }

  openAutomation(automationId: string) {
    this.runtime.automations.openAutomationReference(automationId);
  }

  navigateToThread(threadId: string, title: string) {
    this.runtime.panes.navigation.openResource({ config: { type: "thread", threadId, title } });
  }

  get terminalSessionId(): string | undefined {
    return textOf(this.tc.meta?.terminalSessionId);
  }

  get showTerminalReattach(): boolean {
    const sessionId = this.terminalSessionId;
    // The id alone is not enough: the session must still be in this runtime's cache to be attached
    // to again.
    return Boolean(sessionId && this.runtime.terminalSessionCache.get(sessionId));
  }

  @computed get liveSessionCard(): LiveSessionCard | null {
    return liveSessionCardFor(this.tc);
  }

  /** The same one as long as the card stays on its computer. */
  get liveSessionController(): LiveSessionCardController | null {
    // Made on first use and not in a computed value, because the controller has to outlive changes
    // of the card.
    const card = this.liveSessionCard;
    if (!card) return null;
    // A call moved to another computer gets a new controller, and the old one's session state is
    // left behind.
    if (this.controller?.computerId !== card.computerId) {
      // Takes a function and not the card, so it sees a session id that arrives with a later
      // segment. The first card serves if the call no longer gives one.
      this.controller = new LiveSessionCardController(
        this.runtime,
        () => this.liveSessionCard ?? card,
      );
    }
    return this.controller;
  }

  get liveSessionTitle(): string {
    // Asked first, so a view that is still starting is not described by its controller's state.
    if (this.liveSessionCard?.pending) return t`Starting live view…`;
    return this.liveSessionController?.ended ? t`Live view ended` : t`Live view`;
  }

  get liveSessionSubtitle(): string | undefined {
    return this.liveSessionController?.ended ? t`Resume` : undefined;
  }

  @computed get notifyCallout(): { title: string; body: string } | null {
    const title = trimmedText(this.notice.title);
    // A body without a title gives no callout, and a title of nothing but spaces counts as none.
    return title ? { title, body: trimmedText(this.notice.body) } : null;
  }

  @computed get notifyTabAction(): TabConfig | null {
    // Missing parts such as the space and the app's name are filled in before parsing. Input that
    // the parser throws on gives null, and the notice then opens nothing.
    const input = completeTabOpenInput(recordOf(this.notice.action), this.runtime);
    return attempt(() => parseTabOpenInput(input)) ?? null;
  }

  get notifyDirectImageUrl(): string | undefined {
    return nonBlankField(recordOf(this.notice.image), "url");
  }

  get notifyPosterUrl(): string | undefined {
    // An address given in the notice goes before a picture that the call has made.
    return this.notifyDirectImageUrl ?? this.imageUrl;
  }

  get notifyPosterReady(): boolean {
    if (this.imgError) return false;
    // A direct address has no `imagePath` behind it, so `imageCardState` could stay at `none`. The
    // load flag alone decides for it.
    return this.notifyDirectImageUrl ? this.imgLoaded : this.imageCardState === "ready";
  }

  get notifyImageOpensAction(): boolean {
    return this.notifyTabAction !== null && Boolean(this.imagePath || this.notifyDirectImageUrl);
  }

  openNotifyTab() {
    const config = this.notifyTabAction;
    if (config) this.runtime.panes.navigation.openResource({ config });
  }

  private get input(): JsonRecord {
    return normalizeToolInput(this.tc.input);
  }

  /** Not normalised, since the "action" of a notice is the tab that it opens. */
  private get notice(): JsonRecord {
    return this.tc.name === "notify" ? this.tc.input : {};
  }

  private get question(): RequiredAction | null {
    const question = this.tc.meta?.requiredAction;
    // Anything in `meta` that is no record counts as no question, which spares the getters above
    // their own checks.
    return isRecord(question) ? question : null;
  }

  private get planText(): string | undefined {
    const { containerDriveItemId, filePath, content } = recordOf(this.tc.resultRow);
    // The content counts as a plan only if the row names its file by both container and path.
    // Otherwise the plan is taken as missing, even if there is some text.
    const namesFile = typeof containerDriveItemId === "string" && typeof filePath === "string";
    return namesFile ? textOf(content) : undefined;
  }

  private noteQuestion() {
    // The first sight counts: later segments of the same call find its id in the map and do not
    // restart the time. Questions without a timer are not noted.
    if (this.requiredActionHasTimer && !this.askedAt.has(this.tc.id)) {
      this.askedAt.set(this.tc.id, Date.now());
    }
  }
}

export function startsChildThread({ name, input }: ToolCallSegment): boolean {
  // Reads the action after normalising, as calls may come in more than one form.
  return name === "thread" && normalizeToolInput(input).action === "create";
}
