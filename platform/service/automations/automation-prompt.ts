import { z } from "zod";
import type { SqlRow } from "#shared/sync/engine.ts";
import type { StreamRequestBody } from "#shared/types/chat.ts";
import { asSeen } from "../ai-safety/in-plain-sight.ts";
import { fileRefs } from "../conversation/routes/requests.ts";
import { parseJson } from "../parse-json.ts";

/** What an automation asks, as a user posts it. */
export interface AutomationPrompt extends Omit<StreamRequestBody, "threadId"> {
  content: string;
  /** A run tells nothing unless there is something worth it. */
  isQuiet: boolean;
}

const text = z.string().optional().catch(undefined);

/** Clients write it: what can't be read is left out. */
const storedConfig = z.object({
  // As its message is read, by which a run is known.
  prompt: z
    .string()
    .transform(asSeen)
    .refine((prompt) => prompt.trim()),
  autoModel: z.unknown().optional(),
  modelId: text,
  mode: z.enum(["ask", "work"]).optional().catch(undefined),
  effort: text,
  costTier: text,
  files: fileRefs.catch([]),
  quiet: z.unknown().optional(),
  notification: z
    .object({ priority: z.enum(["low", "default", "high"]).optional() })
    .optional()
    .catch(undefined),
});

/** Null when the config of an automation holds no prompt. */
export function automationPrompt(config: unknown): AutomationPrompt | null {
  const { data } = storedConfig.safeParse(parseJson(String(config)));
  if (!data) return null;
  const { autoModel, modelId, prompt, quiet, ...request } = data;
  return {
    ...request,
    content: prompt,
    modelId: autoModel === true ? "auto" : modelId,
    isQuiet: quiet === true,
  };
}

/** Whether its user wants to hear no sound with its news. */
export function isSilent({ config }: SqlRow): boolean {
  return automationPrompt(config)?.notification?.priority === "low";
}
