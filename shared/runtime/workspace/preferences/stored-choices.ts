import { parseRecord } from "../../../json.ts";

/** One choice for each model, by its id. */
export function parseChoices(text: string | null | undefined): Map<string, string> {
  const entries = Object.entries(parseRecord(text) ?? {});
  return new Map(
    entries.filter((entry): entry is [string, string] => typeof entry[1] === "string"),
  );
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
