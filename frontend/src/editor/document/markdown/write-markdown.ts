import { Mark, type Node } from "@tiptap/pm/model";
import { mentionMarkdownLink } from "#shared/url/mention-links.ts";

/** How much of a text is escaped. The least that keeps its meaning is taken. */
export type Escaping = "nothing" | "signs" | "everything";
export const escapings: readonly Escaping[] = ["nothing", "signs", "everything"];

const escaped: Record<Escaping, (text: string) => string> = {
  nothing: (text) => text,
  signs: (text) =>
    text
      .replace(/[\\`*_[\]<&|~]/g, "\\$&")
      .replace(/^(\s*)([-+=>#~]|\d+(?=[.)]))/, (_, blank, sign) =>
        /\d/.test(sign) ? `${blank}${sign}\\` : `${blank}\\${sign}`,
      ),
  everything: (text) => text.replace(/[!-/:-@[-`{-~]/g, "\\$&"),
};

/** The sign before an item, with the blank behind it. */
export function markerOf(list: Node, index: number): string {
  const { sign, start, step } = list.attrs;
  const isOrdered = list.type.name === "orderedList" || sign === "." || sign === ")";
  if (!isOrdered) return `${sign ?? "-"} `;
  // Where the numbers follow no rule, each item keeps its own.
  const own = step === null && /^\s*(\d+)/.exec(list.child(index).attrs.source?.text);
  return `${own ? own[1] : start + index * (step ?? 1)}${sign ?? "."} `;
}

export function writeItem(item: Node, marker: string, escaping: Escaping): string {
  const { checked, isStarted } = item.attrs;
  const box = item.type.name === "taskItem" ? `[${checked ? "x" : isStarted ? "~" : " "}] ` : "";
  const text = writeBlocks(item, escaping);
  // Three lines in an item would be a rule.
  const content = /^---$/m.test(text.split("\n", 1)[0] ?? "") ? `***${text.slice(3)}` : text;
  return (marker + box + indented(content, " ".repeat(marker.length))).trimEnd();
}

export function writeBlock(block: Node, escaping: Escaping): string {
  switch (block.type.name) {
    case "heading": {
      const words = writeInline(block, escaping).replaceAll("\\\n", "<br>");
      return `${"#".repeat(block.attrs.level)} ${words}`.trimEnd();
    }
    case "blockquote":
      return writeBlocks(block, escaping).replace(/^/gm, "> ").replace(/^> $/gm, ">");
    case "codeBlock":
      return writeCode(block);
    case "sourceBlock":
      return block.textContent;
    case "horizontalRule":
      return "---";
    case "table":
      return writeTable(block, escaping);
    case "bulletList":
    case "orderedList":
    case "taskList":
      return block.children
        .map((item, index) => writeItem(item, markerOf(block, index), escaping))
        .join("\n");
    default:
      return writeInline(block, escaping);
  }
}

function writeBlocks({ type, children }: Node, escaping: Escaping): string {
  const isItem = type.name !== "blockquote";
  let text = "";
  children.forEach((block, index) => {
    const written = writeBlock(block, escaping);
    const isAfterBox = type.name === "taskItem" && index === 1;
    if (!written) return;
    if (text || isAfterBox) {
      // Only an item with words, and with no other number than 1, can directly follow a paragraph.
      const isJoined =
        isItem && block.type.name.endsWith("List") && !/^(\S+(\n|$)|(?!1\D)\d)/.test(written);
      text += isJoined ? "\n" : "\n\n";
    }
    text += written;
  });
  return text;
}

function writeCode({ textContent: code, attrs }: Node): string {
  const runs = code.match(/`{3,}/g) ?? [];
  const fence = "`".repeat(Math.max(3, ...runs.map(({ length }) => length + 1)));
  return `${fence}${attrs.language ?? ""}\n${code}${code && "\n"}${fence}`;
}

function writeTable({ children: rows }: Node, escaping: Escaping): string {
  const rule = { left: ":--", center: ":-:", right: "--:" };
  // The first row decides how many cells are read of all others.
  const width = Math.max(...rows.map(({ childCount }) => childCount));
  const lines = rows.map((row) => {
    const cells = row.children.map((cell) =>
      writeInline(cell.child(0), escaping).replaceAll("\\\n", "<br>").replace(/\\?\|/g, "\\|"),
    );
    while (cells.length < width) cells.push("");
    return `| ${cells.join(" | ")} |`;
  });
  const aligns = Array.from({ length: width }, (_, index) => {
    const align: keyof typeof rule | undefined = rows[0]?.maybeChild(index)?.attrs.align;
    return align ? rule[align] : "---";
  });
  lines.splice(1, 0, `| ${aligns.join(" | ")} |`);
  return lines.join("\n");
}

const signsOf: Record<string, string> = { bold: "**", italic: "*", strike: "~~" };
/** The outermost first, where several begin at one place. */
const markOrder = ["link", "bold", "italic", "strike", "code"];

function writeInline({ children }: Node, escaping: Escaping): string {
  const says = ({ type, text }: Node) => type.name !== "hardBreak" && text?.trim() !== "";
  // A break at either end would be a backslash.
  const words = children.slice(children.findIndex(says), children.findLastIndex(says) + 1);
  return writeMarked(words, [], escaping).trim();
}

/** `open` are the marks around all of the nodes. */
function writeMarked(nodes: readonly Node[], open: readonly Mark[], escaping: Escaping): string {
  let text = "";
  for (let index = 0; index < nodes.length; ) {
    const node = nodes[index] as Node;
    const inner = node.marks.filter((mark) => !mark.isInSet(open));
    const spans = inner.map((mark) => {
      let end = index + 1;
      const goesOn = ({ marks }: Node) =>
        mark.type.name === "code" ? Mark.sameSet(marks, node.marks) : mark.isInSet(marks);
      while (end < nodes.length && goesOn(nodes[end] as Node)) end++;
      const { name } = mark.type;
      return { mark, end, order: markOrder.indexOf(name), isCode: name === "code" };
    });
    const [widest] = spans.sort(
      (a, b) => Number(a.isCode) - Number(b.isCode) || b.end - a.end || a.order - b.order,
    );
    if (!widest) {
      const leaf = writeLeaf(node, escaping, text === "");
      text +=
        escaping === "everything" ? withSeenEnds(leaf, nodes[index - 1], nodes[index + 1]) : leaf;
      index++;
      continue;
    }
    const { mark, end } = widest;
    const group = nodes.slice(index, end);
    index = end;
    if (mark.type.name === "code") {
      text += writeInlineCode(group.map(({ textContent }) => textContent).join(""));
    } else {
      text += wrap(writeMarked(group, [...open, mark], escaping), mark, group, escaping);
    }
  }
  return text;
}

/** Marks that end in a sign count only when no letter follows or precedes them. So that is written as its number. */
function withSeenEnds(text: string, before?: Node, after?: Node): string {
  const numbered = (letter: string) => `&#${letter.codePointAt(0)};`;
  const isSign = (marks: number | undefined, character = "") =>
    marks !== undefined && (marks > 1 || /[^\p{L}\p{N}\s]/u.test(character));
  let seen = text;
  if (isSign(after?.marks.length, after?.text?.[0]))
    seen = seen.replace(/[\p{L}\p{N}]$/u, numbered);
  if (isSign(before?.marks.length, before?.text?.at(-1)))
    seen = seen.replace(/^[\p{L}\p{N}]/u, numbered);
  return seen;
}

function writeLeaf(node: Node, escaping: Escaping, isFirst: boolean): string {
  const { attrs, text = "" } = node;
  switch (node.type.name) {
    case "hardBreak":
      return "\\\n";
    case "mention":
      return mentionMarkdownLink({ label: attrs.label, url: attrs.url });
    case "image":
      return `![${escaped.signs(attrs.alt)}](${addressOf(attrs)})`;
    default: {
      const line = text.replace(/\s*\n\s*/g, " ");
      // Only at the start of a line can some signs make a block.
      return isFirst ? escaped[escaping](line) : escaped[escaping](`x${line}`).slice(1);
    }
  }
}

/** Marks hold no blanks at their ends: "** a**" would stay as it is written. */
function wrap(text: string, mark: Mark, nodes: readonly Node[], escaping: Escaping): string {
  const [, before = "", inner = "", after = ""] = /^(\s*)(.*?)(\s*)$/s.exec(text) ?? [];
  if (!inner) return text;
  if (mark.type.name === "link") {
    const { reference } = mark.attrs;
    if (reference !== null) return `${before}[${inner}][${reference}]${after}`;
    const label = nodes.map(({ textContent }) => textContent).join("");
    if (isBareLink(mark, label)) return before + label.trim() + after;
    return `${before}[${inner}](${addressOf(mark.attrs)})${after}`;
  }
  // Next to the stars of bold words, those of italic ones would count to them.
  const isItalic = mark.type.name === "italic";
  const sign = isItalic && escaping === "everything" ? "_" : (signsOf[mark.type.name] ?? "");
  return before + sign + inner + sign + after;
}

/** An address that is a link by itself. */
export function isBareLink({ attrs }: Mark, label: string): boolean {
  if (attrs.isBare) return true;
  const bare = (text: string) => text.trim().replace(/^(https?:\/\/|mailto:)/, "");
  return bare(attrs.href) === bare(label) && /^https?:|^www\.|@/.test(label.trim());
}

function addressOf({ href, src, title }: Mark["attrs"]): string {
  const url: string = href ?? src ?? "";
  const address = /^[^\s()<>]+$/.test(url) ? url : `<${url.replace(/[<>\\]/g, "\\$&")}>`;
  return title ? `${address} "${title.replace(/["\\]/g, "\\$&")}"` : address;
}

function writeInlineCode(code: string): string {
  const runs = new Set(code.match(/`+/g)?.map(({ length }) => length));
  let length = 1;
  while (runs.has(length)) length++;
  const fence = "`".repeat(length);
  const pad = /^`|`$|^ .* $/.test(code) ? " " : "";
  return fence + pad + code + pad + fence;
}

function indented(text: string, indent: string): string {
  return text.replace(/\n(?=[^\n])/g, `\n${indent}`);
}
