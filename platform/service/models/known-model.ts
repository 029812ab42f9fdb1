import type { JsonRecord } from "#shared/types/chat.ts";

/** In tokens, of a model whose endpoint does not tell. A refusal teaches a smaller one. */
export const contextWindow = 64_000;

/** What the service knows of a model: what the endpoint has told, and what it has learned by asking. */
export interface KnownModel {
  id: string;
  name: string;
  description?: string;
  /** How many tokens it takes and gives. */
  contextWindow: number | null;
  takesPictures: boolean;
  takesEffort: boolean;
}

/** Each kind of endpoint tells the length under a name of its own, if at all. */
const windowFields = ["context_length", "context_window", "max_model_len", "max_context_length"];

/** From the list of an endpoint. What it does not tell may be tried. */
export function knownModelOf(listed: JsonRecord & { id: string }): KnownModel {
  const { id, name, description, architecture, supported_parameters: parameters } = listed;
  const window = windowFields.map((field) => Number(listed[field])).find((length) => length > 0);
  const kinds = (architecture as JsonRecord | undefined)?.input_modalities;
  return {
    id,
    name: typeof name === "string" && name ? name : id,
    ...(typeof description === "string" && { description }),
    contextWindow: window ?? null,
    takesPictures: !Array.isArray(kinds) || kinds.includes("image"),
    takesEffort:
      !Array.isArray(parameters) ||
      parameters.some((parameter) => /^reasoning/.test(String(parameter))),
  };
}
