import { Fragment, type Node, type Schema, Slice } from "@tiptap/pm/model";
import { parseDocument } from "./markdown/document-parser.ts";
import { readMarkdown } from "./markdown/read-markdown.ts";
import { kindOfText } from "./text-kind.ts";

/** In signs. Lines that are shorter than that were ended by their writer. */
const widthOfProse = 50;

/** What a text means that was copied without its formatting. Its lines stay lines. */
export function readPastedText(schema: Schema, text: string, kind = kindOfText(text)): Slice {
  const lines = text.replace(/\r\n?/g, "\n").replace(/^\n+|\s+$/g, "");
  if (kind === "markdown") {
    return Slice.maxOpen(readMarkdown(schema, withLineEnds(lines)).doc.content);
  }
  if (kind === "code") {
    const block = schema.node("codeBlock", null, lines ? [schema.text(lines)] : []);
    return new Slice(Fragment.from(block), 0, 0);
  }
  return Slice.maxOpen(
    Fragment.from(lines.split(/\n\s*\n/).map((part) => paragraphOf(schema, part))),
  );
}

function paragraphOf(schema: Schema, text: string): Node {
  const words = text
    .split("\n")
    .flatMap((line, index) => [
      ...(index > 0 ? [schema.node("hardBreak")] : []),
      ...(line.trim() ? [schema.text(line.trim())] : []),
    ]);
  return schema.node("paragraph", null, words);
}

/** Markdown joins the lines of a paragraph. That is right where they are long, for then only the width has parted them. */
function withLineEnds(text: string): string {
  const lines = text.split("\n");
  const parted = parseDocument(text, {}).flatMap(({ type, map }) => {
    const [from = 0, to = 0] = (type === "paragraph_open" && map) || [];
    return Array.from({ length: Math.max(0, to - from - 1) }, (_, index) => from + index);
  });
  const lengths = parted.map((line) => lines[line]?.length ?? 0).sort((a, b) => a - b);
  if ((lengths[lengths.length >> 1] ?? 0) >= widthOfProse) return text;
  for (const line of parted) lines[line] = `${lines[line]?.replace(/\s+$|\\$/, "")}\\`;
  return lines.join("\n");
}
