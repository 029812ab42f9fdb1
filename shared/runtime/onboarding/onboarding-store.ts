/*
 * Runs the first steps of a new user, from the question about where they heard of the product to
 * the first message. The current step is not stored here but derived from the shell, the space and
 * the user's preferences; the actions write the preference, and the step follows from it. Two
 * reactions set up by `init` watch the result: one reports each step and clears the old error, the
 * other loads the chat app model while the channel step is shown. The three main actions go
 * through `runStep`, which blocks repeated presses and reports failures.
 */
import { t } from "@lingui/core/macro";
import { action, computed, observable, observableRef, reaction, runInAction, when } from "mobx";
import { toError } from "../../to-error.ts";
import type { AnalyticsProperties } from "../../types/analytics.ts";
import type { AgentView } from "../agents/agent-view.ts";
import { expectOkResponse } from "../api/responses.ts";
import type { AppRuntime } from "../app-runtime.ts";
import { Disposers } from "../disposers.ts";
import type { ConnectorItem } from "../placeholders/connections.ts";
import type { RuntimeModule } from "../runtime-module.ts";
import type { MessagingProvider } from "../thread/messaging-provider.ts";
import type { ChatAppButton, ChatAppChannels } from "./chat-app-channels.ts";
import { readFirstTouch } from "./first-touch.ts";

export type OnboardingStep = "sign_in" | "heard_from" | "connect" | "channel" | "first_message";
export type HeardFromChoice = "friend" | "search" | "social" | "ai" | "other";
/** "tovane" keeps the conversation in this client. */
type OnboardingChannel = MessagingProvider | "tovane";

export const CONNECT_ITEM_LIMIT = 6;

const channelOrder = ["whatsapp", "telegram", "slack"];

/**
 * Leads a new user to the first talk with the assistant. Once there is a space, the step lies in the
 * user's settings, so it goes on after a restart and on another device.
 */
export class OnboardingStore implements RuntimeModule {
  /**
   * Both flags are the locks of `runStep`. `finishing` serves the connect and the channel step, so
   * these two cannot run at once.
   */
  @observable accessor creatingSpace = false;
  @observable accessor finishing = false;
  /** Why the step that is shown did not end. */
  @observable accessor error: string | null = null;
  @observableRef accessor channels: ChatAppChannels | null = null;

  /**
   * Raised by each call of `followChannels`, so that an import which ends late can tell that it is
   * no longer wanted.
   */
  private channelsGeneration = 0;
  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {}

  init() {
    this.disposers.add(
      reaction(
        () => this.currentStep,
        (step) => {
          this.error = null;
          if (step) this.runtime.analytics.capture("onboarding_step_viewed", { step });
        },
        { fireImmediately: true },
      ),
      reaction(
        () => (this.spaceStep === "channel" ? this.agent?.id : undefined),
        (agentId) => this.followChannels(agentId),
        { fireImmediately: true },
      ),
    );
  }

  close() {
    // The reactions stop first, so none can ask for a new model. The call after that disposes the
    // present one and makes a pending import void.
    this.disposers.dispose();
    this.followChannels(undefined);
  }

  @computed get firstRunVisible(): boolean {
    const { shell, space } = this.runtime;
    return shell.showCreateSpacePage && space.membershipState === "empty";
  }

  @computed get spaceStep(): "connect" | "channel" | null {
    const { space, userPreferences } = this.runtime;
    // Without a space this is an empty value, and a stored value other than the two below counts
    // as no step, so both cases end as null.
    const step = space.currentSpaceId && userPreferences.row?.onboarding_step;
    return step === "connect" || step === "channel" ? step : null;
  }

  /**
   * The first run goes before the stored step. During it the waitlist hides the question, which
   * leaves no step at all.
   */
  @computed get currentStep(): OnboardingStep | null {
    if (!this.firstRunVisible) return this.spaceStep;
    return this.runtime.shell.showWaitlist ? null : "heard_from";
  }

  get agent(): AgentView | null {
    return this.runtime.agents.spaceAssistant;
  }

  /**
   * Throws instead of returning null, so that inside `runStep` a missing agent ends as a message
   * to the user.
   */
  get agentId(): string {
    if (!this.agent) throw new Error(t`The space has no Tovane agent yet`);
    return this.agent.id;
  }

  @computed get heardFromChoices(): { id: HeardFromChoice; label: string }[] {
    // Ties the cached list to the locale. The labels are plain strings and would otherwise stay in
    // the old language.
    void this.runtime.locale.currentLocale;
    return [
      { id: "friend", label: t`A friend or coworker` },
      { id: "search", label: t`Google or another search` },
      { id: "social", label: t`Social media` },
      { id: "ai", label: t`ChatGPT or another AI` },
      { id: "other", label: t`Somewhere else` },
    ];
  }

  /** Without a search, every installed connector is among them. */
  @computed get connectItems(): ConnectorItem[] {
    const { searchQuery, visibleItems, installedItems, recommendedItems } =
      this.runtime.connections;
    if (searchQuery.trim()) return visibleItems.slice(0, CONNECT_ITEM_LIMIT);
    // With 2 installed connectors the limit is 6, which leaves room for 4 recommended ones. With 8
    // installed it is 8, and no recommended one is shown.
    const limit = Math.max(CONNECT_ITEM_LIMIT, installedItems.length);
    return [...installedItems, ...recommendedItems].slice(0, limit);
  }

  get connectSearchEmpty(): boolean {
    // Trims as `connectItems` does, so a query of spaces alone counts as no search and not as one
    // without results.
    return this.runtime.connections.searchQuery.trim() !== "" && this.connectItems.length === 0;
  }

  get canContinueConnect(): boolean {
    return this.runtime.connections.installedItems.length > 0;
  }

  get connectedInstallationIds(): string[] {
    return this.runtime.apps.rows
      .filter(({ installed, source }) => installed && source?.type === "system")
      .flatMap(({ installations }) => installations.filter(({ state }) => state === "installed"))
      .map(({ id }) => id);
  }

  @computed get channelButtons(): ChatAppButton[] {
    const buttons = this.channels?.buttons ?? [];
    // The order comes from `channelOrder`, not from the model. A provider that is not in that list
    // gets no button, and before the model is loaded the list is empty.
    return channelOrder.flatMap((wanted) => buttons.filter(({ provider }) => provider === wanted));
  }

  /** Any answer, and none too, makes the first space. */
  pickHeardFrom(heardFrom?: HeardFromChoice | null): Promise<void> {
    const { session, shell, userPreferences } = this.runtime;
    // Kept from before the requests, to notice below when another user has taken over the session
    // during a wait.
    const userId = session.user?.id;
    return this.runStep("creatingSpace", async () => {
      this.completed("heard_from", heardFrom ? { heardFrom } : { skipped: true });
      void this.saveSignupSource(heardFrom);
      // First, so that the new space never shows without its step.
      await userPreferences.setOnboardingStep("connect");
      // Going on would make the space for whoever is signed in now.
      if (userId !== session.user?.id) return;
      shell.setCreateSpaceName(t`My space`);
      const spaceId = await shell.submitCreateSpace();
      // The step is taken back only when no space came of it. It stays while the request counts as
      // unanswered, and after a change of user it is no longer this user's row that would be
      // written.
      if (spaceId || shell.isCreateSpaceUnanswered || userId !== session.user?.id) return;
      await userPreferences.setOnboardingStep(null);
    });
  }

  pressTool({ id, installed, action }: ConnectorItem) {
    // A connector that is installed or still to come does not react to a press.
    if (!installed && action !== "coming_soon") this.runtime.connections.runPrimaryAction(id);
  }

  finishConnect(skipped: boolean): Promise<void> {
    const { agents, connections, onboardingAsksForChatApp, userPreferences } = this.runtime;
    return this.runStep("finishing", async () => {
      // Skipping affects the reported count only; apps that are already connected are granted
      // below in either case.
      const toolCount = skipped ? 0 : connections.installedItems.length;
      this.completed("connect", { skipped, toolCount });
      connections.setSearchQuery("");
      const ids = this.connectedInstallationIds;
      // Comes before the step moves on, so a failed grant leaves the user on this step with the
      // message, free to try again.
      if (ids.length > 0) await agents.grantApps(this.agentId, ids);
      if (onboardingAsksForChatApp) await userPreferences.setOnboardingStep("channel");
      else await this.finish("tovane");
    });
  }

  pickChannel(channel: OnboardingChannel): Promise<void> {
    return this.runStep("finishing", async () => {
      if (channel !== "tovane") {
        // Kept in a variable because `followChannels` can replace the model during the wait; the
        // check after it compares the two.
        const { channels } = this;
        if (!channels) throw new Error(t`Chat apps are not ready yet`);
        channels.press(channel);
        // Resolves at once if the press has left `connecting` null, and otherwise when the model
        // sets it back.
        await when(() => channels.connecting === null);
        // Another model means another space or user, or that another device has ended the step.
        if (channels.error || channels !== this.channels) return;
      }
      this.completed("channel", { channel });
      await this.finish(channel);
    });
  }

  async finish(channel: OnboardingChannel): Promise<void> {
    const { agents, analytics, userPreferences } = this.runtime;
    // Read before anything is written: without an agent this throws while the stored step still
    // stands.
    const { agentId } = this;
    // Not awaited, so the first message does not wait for it. The scan is asked to run now only if
    // the conversation stays in this client.
    void this.turnOnWorkScan(channel === "tovane");
    await userPreferences.setOnboardingStep(null);
    analytics.capture("onboarding_step_viewed", { step: "first_message", channel });
    // By now the step has been cleared, so with no step on show a failure here ends in a toast.
    await agents.message(agentId);
  }

  async turnOnWorkScan(runNow: boolean): Promise<void> {
    const spaceId = this.runtime.space.currentSpaceId;
    if (!spaceId) throw new Error("Onboarding finished without a space");
    await this.tell("/automations/work-scan", { spaceId, runNow }, "onboarding.work-scan");
  }

  completed(step: OnboardingStep, data: AnalyticsProperties = {}) {
    // `data` comes last, so a `skipped` from the caller replaces the default.
    this.runtime.analytics.capture("onboarding_step_completed", { step, skipped: false, ...data });
  }

  async saveSignupSource(heardFrom?: HeardFromChoice | null): Promise<void> {
    const firstTouch = readFirstTouch(this.runtime);
    if (!heardFrom && !firstTouch) return;
    // Spreading an absent value adds nothing: "friend" without a first touch gives only
    // `heardFrom`, and a skipped question with one gives only `firstTouch`.
    const json = { ...(heardFrom && { heardFrom }), ...(firstTouch && { firstTouch }) };
    await this.tell("/account/signup-source", json, "onboarding.signup-source");
  }

  /** A second press does nothing. A failure shows on the step's page, or in a toast once that has gone. */
  @action private async runStep(flag: "creatingSpace" | "finishing", work: () => Promise<void>) {
    // The test and the set happen before the first wait, so two quick presses cannot both get
    // through.
    if (this[flag]) return;
    this[flag] = true;
    this.error = null;
    // Turns the outcome into a value, null for success, so that the flag is released on both
    // paths.
    const failure = await work().then(() => null, toError);
    runInAction(() => {
      this[flag] = false;
      if (failure && this.currentStep) this.error = failure.message;
      else if (failure) this.runtime.toast.error(failure.message);
    });
  }

  /** No step waits for these requests, and none fails with them. */
  private async tell(
    route: "/automations/work-scan" | "/account/signup-source",
    json: object,
    where: string,
  ) {
    const { analytics, api } = this.runtime;
    await expectOkResponse(api.rpc.post(route, { json })).catch((error) =>
      analytics.captureException(error, { where }),
    );
  }

  @action private followChannels(agentId: string | undefined) {
    // Suppose agent A's import is call 1 and the step ends as call 2. When the import resolves, 1
    // no longer equals 2 and no model is made.
    const generation = ++this.channelsGeneration;
    this.channels?.dispose();
    this.channels = null;
    if (!agentId) return;
    import("./chat-app-channels.ts").then(
      action(({ ChatAppChannels }) => {
        if (generation !== this.channelsGeneration) return;
        const { runtime, agent } = this;
        this.channels = new ChatAppChannels({ runtime, agent, agentId });
      }),
      action(() => {
        // A failed import matters only while its agent is still the one followed. Until a model
        // exists, `pickChannel` fails with the same words.
        if (generation === this.channelsGeneration) this.error = t`Chat apps are not ready yet`;
      }),
    );
  }
}
