import type { UserMessage } from "../rows/message-rows.ts";
import type { Reply } from "../turns/reply.ts";
import type { TurnProgress } from "../turns/turn-ledger.ts";
import { ModelSteps } from "./model/model-steps.ts";
import { ScriptSteps } from "./script-steps.ts";
import { namedScript, scriptFor } from "./scripts.ts";
import type { StepSource } from "./step-source.ts";
import type { Surroundings } from "./surroundings.ts";

/** A model answers what names no script, if the settings name one. Notices quote what others have written. */
export function stepsFor(
  message: UserMessage,
  progress: TurnProgress,
  reply: Reply,
  around: Surroundings,
): StepSource {
  const { models, settings } = around.parts.service;
  const prompt = { ...message, samplesUrl: settings.samplesUrl };
  const script = models ? !message.isNotice && namedScript(prompt) : scriptFor(prompt);
  if (!models || script) return new ScriptSteps(script || [], progress);
  return new ModelSteps(models, reply, around);
}
