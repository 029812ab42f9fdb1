import type { EditHunk } from "#shared/diff/edit-hunk.ts";
import { withLineFeeds } from "./line-ends.ts";

const hunkHeader = /^@@\s+-\d+(?:,\d+)?\s+\+(\d+)(?:,(\d+))?\s+@@/;

/**
 * One hunk for each run of removed and added lines, at its offset in the new text as an editor holds
 * it. Every line of a hunk's texts ends in a line feed, so that an empty one counts.
 */
export function parseUnifiedDiffHunks(newText: string, diff: string): EditHunk[] {
  const text = withLineFeeds(newText);
  const lineStarts = [0, ...Array.from(text.matchAll(/\n/g), ({ index }) => index + 1)];
  const hunks: EditHunk[] = [];
  /** Of the new text, from 1; null outside a hunk of the diff. */
  let lineNumber: number | null = null;
  let run: EditHunk | null = null;

  for (const line of diff.split(/\r?\n/)) {
    const sign = line[0];
    if (sign === "\\") continue;
    if (sign !== "+" && sign !== "-") run = null;
    if (line.startsWith("@@") || line.startsWith("diff ")) {
      const [, start, count] = hunkHeader.exec(line) ?? [];
      // A hunk without new lines names the line before itself.
      lineNumber = start ? Number(start) + (count === "0" ? 1 : 0) : null;
      continue;
    }
    if (lineNumber === null) continue;
    if (sign === "+" || sign === "-") {
      const start = lineStarts[lineNumber - 1] ?? text.length;
      run ??= { start, removeCount: 0, insertText: "", contextBefore: "" };
      if (hunks.at(-1) !== run) hunks.push(run);
      addLine(run, line);
    }
    if (sign !== "-") lineNumber++;
  }
  return hunks;
}

function addLine(hunk: EditHunk, diffLine: string) {
  const line = `${diffLine.slice(1)}\n`;
  if (diffLine.startsWith("+")) {
    hunk.insertText += line;
  } else {
    hunk.removedText = (hunk.removedText ?? "") + line;
    hunk.removeCount += line.length;
  }
}
