/*
 * Carries out the onboarding steps: the question where the user heard of the product, the tools,
 * the chat app, and the end in the assistant's chat. The work of a step goes through `runStep`,
 * which holds off a second press and turns a failure into text. A step moves on by writing the
 * next one into the user's preferences, and the page follows from there. Anything that throws
 * before that write therefore leaves the user on the same step.
 */
import { t } from "@lingui/core/macro";
import { action, computed, runInAction, when } from "mobx";
import type { AnalyticsProperties } from "../../../types/analytics.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { catalogOf } from "../../apps/catalog/app-catalog.ts";
import type { ConnectorItem } from "../../apps/connections/connector-item.ts";
import { type Connectors, connectorsOf } from "../../apps/connections/connectors.ts";
import type { MessagingProvider } from "../../conversation/thread/messaging-provider.ts";
import { failureText } from "../../ground/api/failure-text.ts";
import { expectOkResponse } from "../../ground/api/responses.ts";
import type { ChatAppButton } from "./chat-app-channels.ts";
import { readFirstTouch } from "./first-touch.ts";
import type { OnboardingStep } from "./onboarding-store.ts";

export type HeardFromChoice = "friend" | "search" | "social" | "ai" | "other";
/** "tovane" keeps the conversation in this client. */
type OnboardingChannel = MessagingProvider | "tovane";

export const CONNECT_ITEM_LIMIT = 6;

/**
 * Sets the order of the buttons and also filters them: a provider that is not in this list would
 * get no button.
 */
const channelOrder = ["whatsapp", "telegram", "slack"];

/** What the first steps offer and do. It comes with their views, and keeps its state in `runtime.onboarding`. */
export class FirstSteps {
  constructor(private readonly runtime: AppRuntime) {}

  @computed get heardFromChoices(): { id: HeardFromChoice; label: string }[] {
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
    const { visibleItems, installedItems, recommendedItems } = this.connectors;
    // A search of blanks counts as none. With a real search the installed connectors get no
    // special place, and the list ends at six.
    if (this.runtime.connections.searchQuery.trim())
      return visibleItems.slice(0, CONNECT_ITEM_LIMIT);
    // With 9 installed the limit is 9 and no recommendation fits. With 2 installed it is 6, so 4
    // recommendations follow them.
    const limit = Math.max(CONNECT_ITEM_LIMIT, installedItems.length);
    return [...installedItems, ...recommendedItems].slice(0, limit);
  }

  get connectSearchEmpty(): boolean {
    return this.runtime.connections.searchQuery.trim() !== "" && this.connectItems.length === 0;
  }

  get canContinueConnect(): boolean {
    return this.connectors.installedItems.length > 0;
  }

  /**
   * Both levels are checked: the row must be installed and from the "system" source, and the
   * installation itself must be in the state "installed". A row with one installed and one failed
   * installation gives one id.
   */
  get connectedInstallationIds(): string[] {
    return catalogOf(this.runtime)
      .rows.filter(({ installed, source }) => installed && source?.type === "system")
      .flatMap(({ installations }) => installations.filter(({ state }) => state === "installed"))
      .map(({ id }) => id);
  }

  /**
   * Empty while `channels` is null, as it is until the model has loaded.
   */
  @computed get channelButtons(): ChatAppButton[] {
    const buttons = this.runtime.onboarding.channels?.buttons ?? [];
    return channelOrder.flatMap((wanted) => buttons.filter(({ provider }) => provider === wanted));
  }

  /** Any answer, and none too, makes the first space. */
  pickHeardFrom(heardFrom?: HeardFromChoice | null): Promise<void> {
    const { session, shell, userPreferences } = this.runtime;
    // Kept from the moment of the press and compared after each wait, so that the steps of one
    // user are not written into the preferences of another who has signed in meanwhile.
    const userId = session.user?.id;
    return this.runStep("creatingSpace", async () => {
      this.completed("heard_from", heardFrom ? { heardFrom } : { skipped: true });
      void this.saveSignupSource(heardFrom);
      // First, so that the new space never shows without its step.
      await userPreferences.setOnboardingStep("connect");
      if (userId !== session.user?.id) return;
      shell.setCreateSpaceName(t`My space`);
      const spaceId = await shell.submitCreateSpace();
      // The step is taken back only if there is surely no space. A request without an answer may
      // still have made one, which would then open without its step.
      if (spaceId || shell.isCreateSpaceUnanswered || userId !== session.user?.id) return;
      await userPreferences.setOnboardingStep(null);
    });
  }

  pressTool({ id, installed, action }: ConnectorItem) {
    if (!installed && action !== "coming_soon") this.connectors.runPrimaryAction(id);
  }

  finishConnect(skipped: boolean): Promise<void> {
    const { agents, connections, onboardingAsksForChatApp, userPreferences } = this.runtime;
    return this.runStep("finishing", async () => {
      // Skipping reports 0 tools, but the grant below still covers whatever is connected.
      const toolCount = skipped ? 0 : this.connectors.installedItems.length;
      this.completed("connect", { skipped, toolCount });
      connections.setSearchQuery("");
      const ids = this.connectedInstallationIds;
      // `agentId` throws while there is no assistant, but it is read only when there is something
      // to grant.
      if (ids.length > 0) await agents.grantApps(this.agentId, ids);
      if (onboardingAsksForChatApp) await userPreferences.setOnboardingStep("channel");
      else await this.finish("tovane");
    });
  }

  pickChannel(channel: OnboardingChannel): Promise<void> {
    const { onboarding } = this.runtime;
    return this.runStep("finishing", async () => {
      if (channel !== "tovane") {
        // Held here so that the check after the wait can tell whether the model has been replaced.
        const { channels } = onboarding;
        if (!channels) throw new Error(t`Chat apps are not ready yet`);
        channels.press(channel);
        // `press` has set `connecting` by now if it started a setup. For an app that is already
        // linked it is null, and the wait ends at once.
        await when(() => channels.connecting === null);
        // Another model means another space or user, or that another device has ended the step.
        if (channels.error || channels !== onboarding.channels) return;
      }
      this.completed("channel", { channel });
      await this.finish(channel);
    });
  }

  async finish(channel: OnboardingChannel): Promise<void> {
    const { agents, analytics, panes, userPreferences } = this.runtime;
    // Read before the step is cleared: without an assistant this throws, and the step stays for
    // another try.
    const { agentId } = this;
    void this.turnOnWorkScan(channel === "tovane");
    await userPreferences.setOnboardingStep(null);
    // "first_message" is not stored as a step, so the store's reaction does not report it and it
    // is sent from here.
    analytics.capture("onboarding_step_viewed", { step: "first_message", channel });
    // What was written before the sign-in shows, perhaps with its answer. The assistant's chat would hide it.
    const { draft, isMainConversation, tab } = panes.chat;
    // If there is a draft, only its content counts. Without one, an open tab counts as written
    // unless it is the main conversation.
    const hasWritten = draft ? draft.input.hasContent : tab && !isMainConversation;
    if (!hasWritten) await agents.message(agentId);
  }

  async turnOnWorkScan(runNow: boolean): Promise<void> {
    const spaceId = this.runtime.space.currentSpaceId;
    if (!spaceId) throw new Error("Onboarding finished without a space");
    await this.tell("/automations/work-scan", { spaceId, runNow }, "onboarding.work-scan");
  }

  /**
   * `data` is spread last, so a step that was skipped overrides the default `skipped: false`.
   */
  completed(step: OnboardingStep, data: AnalyticsProperties = {}) {
    this.runtime.analytics.capture("onboarding_step_completed", { step, skipped: false, ...data });
  }

  async saveSignupSource(heardFrom?: HeardFromChoice | null): Promise<void> {
    const firstTouch = readFirstTouch(this.runtime);
    if (!heardFrom && !firstTouch) return;
    // A missing part adds no key: a skipped question with a known first touch sends `firstTouch`
    // alone.
    const json = { ...(heardFrom && { heardFrom }), ...(firstTouch && { firstTouch }) };
    await this.tell("/account/signup-source", json, "onboarding.signup-source");
  }

  /** A second press does nothing. A failure shows on the step's page, or in a toast once that has gone. */
  @action private async runStep(flag: "creatingSpace" | "finishing", work: () => Promise<void>) {
    const { onboarding, toast } = this.runtime;
    // The flag lies in the store and not in this object, so it also holds when a view has made a
    // new `FirstSteps`.
    if (onboarding[flag]) return;
    onboarding[flag] = true;
    onboarding.error = null;
    // Success becomes null and a rejection becomes its text, so the flag below is reset in both
    // cases.
    const failure = await work().then(() => null, failureText);
    runInAction(() => {
      onboarding[flag] = false;
      if (failure && onboarding.currentStep) onboarding.error = failure;
      else if (failure) toast.error(failure);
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

  private get connectors(): Connectors {
    return connectorsOf(this.runtime);
  }

  /**
   * The message is meant for the user: inside `runStep` it ends up on the step's page.
   */
  private get agentId(): string {
    const { agent } = this.runtime.onboarding;
    if (!agent) throw new Error(t`The space has no Tovane agent yet`);
    return agent.id;
  }
}
