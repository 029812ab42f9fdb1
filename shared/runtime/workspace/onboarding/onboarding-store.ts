/*
 * Works out which onboarding step shows and holds what the steps share: busy flags, the error and
 * the chat app model. `currentStep` is derived from the shell, the space and the stored setting,
 * so a step changes by changing those. From `init` to `close`, one reaction clears the error and
 * reports each new step, and another builds or drops `channels`.
 */
import { t } from "@lingui/core/macro";
import { action, computed, observable, observableRef, reaction } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import type { AgentView } from "../../conversation/agents/agent-view.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import type { ChatAppChannels } from "./chat-app-channels.ts";

/**
 * `currentStep` yields only "heard_from", "connect", "channel" or null.
 */
export type OnboardingStep = "sign_in" | "heard_from" | "connect" | "channel" | "first_message";

/**
 * Leads a new user to the first talk with the assistant. Once there is a space, the step lies in the
 * user's settings, so it goes on after a restart and on another device.
 */
export class OnboardingStore implements RuntimeModule {
  @observable accessor creatingSpace = false;
  @observable accessor finishing = false;
  /** Why the step that is shown did not end. */
  @observable accessor error: string | null = null;
  @observableRef accessor channels: ChatAppChannels | null = null;

  /**
   * Goes up with each call of `followChannels`, so an import that finishes late can tell that it
   * has been overtaken.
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
    this.disposers.dispose();
    // Ending the reactions leaves the model alive. This disposes of it and outdates an import that
    // is still running.
    this.followChannels(undefined);
  }

  @computed get firstRunVisible(): boolean {
    const { shell, space } = this.runtime;
    return shell.showCreateSpacePage && space.membershipState === "empty";
  }

  @computed get spaceStep(): "connect" | "channel" | null {
    const { space, userPreferences } = this.runtime;
    // Without an open space the stored step is ignored, and a value other than the two below gives
    // null.
    const step = space.currentSpaceId && userPreferences.row?.onboarding_step;
    return step === "connect" || step === "channel" ? step : null;
  }

  @computed get currentStep(): OnboardingStep | null {
    // A first run goes before any stored step; during it, the waitlist hides the question.
    if (!this.firstRunVisible) return this.spaceStep;
    return this.runtime.shell.showWaitlist ? null : "heard_from";
  }

  get agent(): AgentView | null {
    return this.runtime.agents.spaceAssistant;
  }

  @action private followChannels(agentId: string | undefined) {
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
        if (generation === this.channelsGeneration) this.error = t`Chat apps are not ready yet`;
      }),
    );
  }
}
