import type { UserMessage } from "../rows/message-rows.ts";
import type { Reply } from "../turns/reply.ts";
import type { TurnProgress } from "../turns/turn-ledger.ts";
import { ModelSteps } from "./model/model-steps.ts";
import { ScriptSteps } from "./script-steps.ts";
import { scriptFor } from "./scripts.ts";
import type { StepSource } from "./step-source.ts";
import type { Surroundings } from "./surroundings.ts";

/** Where a model answers, no message plays a script: that would run on the user's device without asking. */
export function stepsFor(
  message: UserMessage,
  progress: TurnProgress,
  reply: Reply,
  around: Surroundings,
): StepSource {
  const { models, settings } = around.parts.service;
  if (models) return new ModelSteps(models, reply, around);
  return new ScriptSteps(scriptFor({ ...message, samplesUrl: settings.samplesUrl }), progress);
}
