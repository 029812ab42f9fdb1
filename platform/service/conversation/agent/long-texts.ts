import type { ScriptWriter } from "./script-writer.ts";
import type { HistorySegment } from "./steps.ts";

/** The blocks of a long text, in turn. Each `%` becomes a number. */
const blocks = [
  "## Section %",
  "A paragraph with **bold words %** and *slanted ones %*, with `code %` and [a link](https://example.org/) in it. It is long enough to wrap in a column of the usual width, and ends with %.",
  "- First point %\n- Second point %\n  - A point below it %\n- Last point %",
  "| Name | Value |\n| --- | --- |\n| row % | value % |\n| row % | value % |",
  "```typescript\nfunction sum() {\n  const first = %;\n  return first + %;\n}\n```",
  "> A quotation %, and the end of the section.",
];

const minOpeningWords = 60;

/** So many words, or a block more: a paragraph of numbers alone, then headings, lists, tables and code. */
export function longText(writer: ScriptWriter, words: number): string {
  let written = Math.min(words, Math.max(minOpeningWords, Math.round(words / 10)));
  const parts = [writer.numbers(written)];
  for (let index = 0; written < words; index++) {
    const block = blocks[index % blocks.length] as string;
    parts.push(block.replaceAll("%", () => writer.numbers(1)));
    written += block.split(/\s+/).length;
  }
  return parts.join("\n\n");
}

export function plainAnswer(turn: number): HistorySegment[] {
  return [{ type: "text", text: `answer ${turn}` }];
}

/** Answers of 1 to 40 lines: every third after some work, every tenth with a picture that comes late. */
export function richAnswer(turn: number, samplesUrl: string): HistorySegment[] {
  const furtherLines = Array.from(
    { length: (turn * 17) % 40 },
    (_, index) => `- line ${index + 2}`,
  );
  const picture = turn % 10 === 0 && `![picture](${samplesUrl}/slow.png?ms=2000&turn=${turn})`;
  const text = [`answer ${turn}`, furtherLines.join("\n"), picture].filter(Boolean).join("\n\n");
  const work: HistorySegment[] = [
    { type: "thinking", text: `thought ${turn}` },
    {
      type: "tool_call",
      name: "fs",
      input: { action: "read", path: `notes-${turn}.md` },
      result: { content: `note ${turn}` },
    },
  ];
  return [...(turn % 3 === 0 ? work : []), { type: "text", text }];
}
