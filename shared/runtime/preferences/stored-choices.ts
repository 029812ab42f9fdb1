import { attempt } from "../../attempt.ts";

/** What a column holds as JSON; undefined when it is empty or unreadable. */
export function parseColumn(text: string | null | undefined): unknown {
  return attempt(() => JSON.parse(text ?? ""));
}

export function parseRecord(text: string | null | undefined): object | null {
  const value = parseColumn(text);
  return typeof value === "object" && !Array.isArray(value) ? value : null;
}

/** One choice for each model, by its id. */
export function parseChoices(text: string | null | undefined): Map<string, string> {
  const entries = Object.entries(parseRecord(text) ?? {});
  return new Map(entries.filter(([, choice]) => typeof choice === "string"));
}

/** The column with the choice for one model set, or removed. */
export function withChoice(
  text: string | null | undefined,
  modelId: string,
  choice: string | null | undefined,
): string | null {
  const choices = parseChoices(text);
  if (choice) choices.set(modelId, choice);
  else choices.delete(modelId);
  return choices.size > 0 ? JSON.stringify(Object.fromEntries(choices)) : null;
}
