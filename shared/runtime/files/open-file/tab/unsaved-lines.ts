import type { OpenTab } from "../../../workspace/tabs/open-tab.ts";
import type { FileContent } from "../file-content.ts";
import { keptEditAt } from "../unsaved-edits.ts";

export interface UnsavedLines {
  fileName: string;
  text: string;
}

/** What the user has written into files of a space and not saved. */
export function unsavedLinesIn(
  stores: readonly { tabs: readonly OpenTab[] }[],
  spaceId: string,
): UnsavedLines[] {
  const texts = new Map<string, UnsavedLines>();
  for (const tab of stores.flatMap(({ tabs }) => tabs)) {
    if (tab.type !== "file" || tab.content.spaceId !== spaceId) continue;
    const { fileName, hasUnsavedText } = tab.content;
    const text = hasUnsavedText ? unsavedLines(tab.content) : "";
    // Two tabs of a file show the same.
    if (text.trim()) texts.set(text, { fileName, text });
  }
  return [...texts.values()];
}

/** From the first line that the file lacks to the last one. */
function unsavedLines({ hasKeptEdit, location, runtime, savedText, text }: FileContent): string {
  // Its text has not been read since the page began.
  if (hasKeptEdit) return keptEditAt(runtime, location)?.insertText ?? "";
  const savedLines = new Set(savedText.split("\n"));
  const lines = text.split("\n");
  const isNew = (line: string) => !savedLines.has(line);
  return lines.slice(lines.findIndex(isNew), lines.findLastIndex(isNew) + 1).join("\n");
}
