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
    return Slice.maxOpen(readMarkdown(schema, withLineEnds(withoutDates(lines))).doc.content);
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
  const words = text.split("\n").flatMap((line, index) => {
    // A wide blank begins a Japanese paragraph.
    const said = line.replace(/^[^\S\u3000]+|\s+$/g, "");
    return [...(index > 0 ? [schema.node("hardBreak")] : []), ...(said ? [schema.text(said)] : [])];
  });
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

/** Lines such as "3. March" and "10. March" make no list. They stay lines. */
function withoutDates(text: string): string {
  const lines = text.split("\n");
  const tokens = parseDocument(text, {});
  tokens.forEach(({ type, level }, index) => {
    if (type !== "ordered_list_open") return;
    const others = tokens.slice(index + 1);
    const items = others
      .slice(
        0,
        others.findIndex((token) => token.level === level),
      )
      .filter((token) => token.type === "list_item_open" && token.level === level + 1);
    if (items.some((item) => item.attrGet("value") === null)) return;
    let last = -1;
    for (const line of items.map(({ map }) => map?.[0] ?? 0)) {
      const own = lines[line] ?? "";
      const isNext = last >= 0 && last === line - 1;
      if (isNext) lines[last] += "\\";
      // Behind further lines of an item, it would belong to these.
      const before = last < 0 || isNext ? "" : "\n";
      // Only "1." makes a list of what follows a line.
      if (!isNext || /^\s*1\D/.test(own)) lines[line] = before + own.replace(/\d+/, "$&\\");
      last = line;
    }
  });
  return lines.join("\n");
}
