/*
 * Does what a plan's control and menu ask for: prompts the linked thread through its composer, or
 * takes the plan off the thread.
 */
import { clearThreadPlan } from "../../../../sync/queries/thread-changes.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { ThreadComposer } from "../../../conversation/composer/thread-composer.ts";
import {
  type PlanControlMode,
  type PlanReference,
  planContinuePrompt,
  planStartPrompt,
} from "./plan-rules.ts";

/** A plan that was begun is only proposed, in front of what the user has typed. */
export function runPlan(composer: ThreadComposer, mode: PlanControlMode, plan: PlanReference) {
  if (mode === "start") {
    void composer.sendMessage(planStartPrompt(plan));
  } else if (mode === "continue") {
    const { input } = composer;
    const prompt = planContinuePrompt(plan);
    // Pressed again, it finds its own prompt in the input and only moves the focus there.
    if (!input.submitText.includes(prompt)) input.restore(prompt, [], null);
    input.requestFocusEnd();
  }
}

export function unlinkPlan({ db }: AppRuntime, threadId: string) {
  // The caller isn't told of a failure; it is only logged.
  db.execute(...clearThreadPlan(threadId, Date.now())).catch((error) => {
    console.warn("[thread] the plan stays linked:", error);
  });
}
