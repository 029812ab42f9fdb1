/*
 * Sums up changed files in one line: each is put into one of four kinds, and the kinds that occur
 * are joined with commas in a fixed order.
 */
import { plural, t } from "@lingui/core/macro";
import { isRecord, parseJson } from "#shared/json.ts";

/** What a commit of all changes would hold, out of the text in which the repository's row lists them. */
export function commitSummary(uncommittedFiles: string | null | undefined): string {
  const files = parseJson(uncommittedFiles);
  // Missing or broken text gives a summary without numbers, while an empty list still gives "0
  // changed files".
  if (!Array.isArray(files)) return t`Commit changes`;
  const counts = { modified: 0, added: 0, deleted: 0, renamed: 0 };
  for (const file of files) counts[kindOf(isRecord(file) ? String(file.s) : "")]++;
  const { modified, added, deleted, renamed } = counts;
  const parts = [
    modified > 0 && plural(modified, { one: "# modified file", other: "# modified files" }),
    added > 0 && t`${added} added`,
    deleted > 0 && t`${deleted} deleted`,
    renamed > 0 && t`${renamed} renamed`,
  ].filter(Boolean);
  const summary = parts.join(", ") || t`0 changed files`;
  return t({
    message: `Commit ${summary}`,
    comment: "Such as: Commit 2 modified files, 1 added",
  });
}

function kindOf(status: string): "modified" | "added" | "deleted" | "renamed" {
  // The first match wins, so "RD" counts as deleted and "AM" as added. "UU" matches nothing and is
  // modified.
  if (status.includes("D")) return "deleted";
  if (status.includes("R")) return "renamed";
  return status === "??" || status.includes("A") ? "added" : "modified";
}
