import type { OpenTab } from "../../../workspace/tabs/open-tab.ts";
import type { FileContent } from "../file-content.ts";
import { keptEditAt } from "../unsaved-edits.ts";

/** What the user has written into files of a space and not saved, one text for each file. */
export function unsavedLinesIn(
  stores: readonly { tabs: readonly OpenTab[] }[],
  spaceId: string,
): string[] {
  const texts = stores
    .flatMap(({ tabs }) => tabs)
    .map((tab) => (tab.type === "file" && tab.content.spaceId === spaceId ? tab.content : null))
    .map((content) => (content?.hasUnsavedText ? unsavedLines(content) : ""));
  // Two tabs of a file show the same.
  return [...new Set(texts)].filter((text) => text.trim());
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
