import type { FileEditInfo } from "#shared/types/chat.ts";
import { Refusal } from "../../../refusal.ts";

interface Edit {
  find: string;
  replace: string;
}

type Hunks = Exclude<FileEditInfo["hunks"], string | undefined>;

/** Replaces pieces of a text, one after another, all or none. */
export function applyEdits(text: string, edits: readonly Edit[]): { text: string; hunks: Hunks } {
  const hunks: Hunks = [];
  for (const { find, replace } of edits) {
    const start = text.indexOf(find);
    const quoted = find.length > 80 ? `${find.slice(0, 80)}…` : find;
    if (start < 0) throw new Refusal(422, `This does not stand in the file: "${quoted}"`);
    if (text.indexOf(find, start + 1) >= 0) {
      throw new Refusal(422, `This stands in the file more than once: "${quoted}"`);
    }
    text = text.slice(0, start) + replace + text.slice(start + find.length);
    hunks.push({ removedText: find, insertText: replace });
  }
  return { text, hunks };
}
