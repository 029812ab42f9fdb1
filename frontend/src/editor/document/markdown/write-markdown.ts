import { Mark, type Node } from "@tiptap/pm/model";
import { formula } from "#shared/sync/markdown/written-formulas.ts";
import { mentionMarkdownLink } from "#shared/url/mention-links.ts";
import { unindented } from "./written-form.ts";

/** How much of a text is escaped. */
export type Escaping = "nothing" | "signs" | "everything";

export interface Writing {
  escaping: Escaping;
  /** What a cell needs of it, so that no cell decides for its whole table. */
  escapingOf?(cell: Node): Escaping;
  /** What a block inside was read from, where that is to stay. */
  formOf(node: Node): string | null;
  /** No other mark goes on from the words before a link into it. */
  splitsAtLinks?: boolean;
  /** No line begins here, so that no sign can make a block. */
  isInRow?: boolean;
  /** The sign of the list around, with which a new one in it goes on. */
  bullet?: string;
}

const escaped: Record<Escaping, (text: string) => string> = {
  nothing: (text) => text,
  signs: (text) =>
    text
      .replace(/[\\`*_[\]<&|~]/g, "\\$&")
      .replace(/^(\s*)([-+=>#~]|\d+(?=[.)]))/, (_, blank, sign) =>
        /\d/.test(sign) ? `${blank}${sign}\\` : `${blank}\\${sign}`,
      ),
  // "\(…\)" would be a formula.
  everything: (text) => text.replace(/[!-')-/:-@[-`{-~]/g, "\\$&"),
};

/** The sign before each item, with the blanks around it. */
export function markersOf(list: Node, isInItem: boolean, bullet = "-"): string[] {
  const { start, step, isInner } = list.attrs;
  const [, blanks = "", sign = "-", behind = ""] =
    /^( *)(\S)( *)$/.exec(signOf(list, bullet)) ?? [];
  const isOrdered = list.type.name === "orderedList" || sign === "." || sign === ")";
  const before = isInner === isInItem ? blanks : "";
  let next = start;
  return list.children.map(({ attrs }) => {
    const number = attrs.value ?? next;
    next = number + step;
    return `${before}${isOrdered ? number : ""}${sign}${behind || " "}`;
  });
}

/** A new list that has met another one goes on with its sign. */
function signOf({ type, attrs, children }: Node, bullet: string): string {
  const isOrdered = type.name === "orderedList";
  // A list that has become one of another kind may still have its old sign.
  const isOwn = type.name === "taskList" || /[.)]/.test(attrs.sign) === isOrdered;
  if (attrs.sign && isOwn) return attrs.sign;
  const sign = isOrdered ? /^( *)\d+([.)])( *)/ : /^( *)([-+*])( *)/;
  for (const { attrs } of children) {
    const [, ...own] = sign.exec(attrs.source?.text ?? "") ?? [];
    if (own.length > 0) return own.join("");
  }
  return isOrdered ? "." : bullet;
}

export function writeItem(item: Node, marker: string, writing: Writing): string {
  const { checked, isStarted } = item.attrs;
  const box = item.type.name === "taskItem" ? `[${checked ? "x" : isStarted ? "~" : " "}] ` : "";
  const form = writing.formOf(item);
  if (form !== null) return marker + indented(form, " ".repeat(marker.length));
  const [bullet = writing.bullet] = /[-+*]/.exec(marker) ?? [];
  const text = writeBlocks(item, { ...writing, bullet });
  // With the sign of the item, three of the same would be a rule across the page.
  const content = item.firstChild?.type.name === "horizontalRule" ? `___${text.slice(3)}` : text;
  return (marker + box + indented(content, " ".repeat(marker.length))).replace(/[ \n]+$/, "");
}

export function writeBlock(block: Node, writing: Writing): string {
  const form = writing.formOf(block);
  if (form !== null) return form;
  const { escaping } = writing;
  switch (block.type.name) {
    case "heading": {
      const words = inOneLine(writeInline(block, writing));
      return `${"#".repeat(block.attrs.level)} ${words}`.replace(/ $/, "");
    }
    case "blockquote":
      return writeBlocks(block, writing).replace(/^/gm, "> ").replace(/^> $/gm, ">");
    case "codeBlock":
      return block.attrs.isIndented && escaping === "nothing"
        ? block.textContent.replace(/^(?=.*\S)/gm, "    ")
        : writeCode(block);
    case "sourceBlock":
      // Front matter, for one, is none in a list.
      return escaping === "everything" ? writeCode(block) : unindented(block.textContent);
    case "horizontalRule":
      return "---";
    case "table":
      return writeTable(block, writing);
    case "bulletList":
    case "orderedList":
    case "taskList": {
      const markers = markersOf(block, true, writing.bullet);
      return block.children
        .map((item, index) => writeItem(item, markers[index] ?? "", writing))
        .join("\n");
    }
    default:
      return writeInline(block, writing);
  }
}

function writeBlocks({ type, children }: Node, writing: Writing): string {
  const isItem = type.name !== "blockquote";
  let text = "";
  children.forEach((block, index) => {
    const written = writeBlock(block, writing);
    const isAfterBox = type.name === "taskItem" && index === 1;
    if (!written) return;
    if (text || isAfterBox) {
      // Only an item with words, and with no other number than 1, can directly follow a paragraph.
      const isJoined =
        isItem && block.type.name.endsWith("List") && !/^ *(\S+(\n|$)|(?!1\D)\d)/.test(written);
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

const inOneLine = (text: string) => text.replace(/(\\| {2})\n/g, "<br>");

function writeTable({ children: rows }: Node, writing: Writing): string {
  const rule = { left: ":--", center: ":-:", right: "--:" };
  // The first row decides how many cells are read of all others.
  const width = Math.max(...rows.map(({ childCount }) => childCount));
  const lines = rows.map((row) => {
    const cells = row.children.map((cell) => {
      const escaping = writing.escapingOf?.(cell) ?? writing.escaping;
      const words = writeInline(cell.child(0), { ...writing, escaping, isInRow: true });
      return inOneLine(words).replace(/\\?\|/g, "\\|");
    });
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

function writeInline(block: Node, writing: Writing): string {
  const children = block.children.flatMap(asWritten);
  const says = ({ type, text }: Node) =>
    type.name !== "hardBreak" && !/^[ \t\n]*$/.test(text ?? "x");
  // A break at either end would be a backslash.
  const words = children.slice(children.findIndex(says), children.findLastIndex(says) + 1);
  return (
    writeMarked(words, [], writing)
      .replace(/^[ \t\n]+|[ \t\n]+$/g, "")
      // In the further lines of a paragraph, no number but 1 begins a list.
      .replace(/\n(?!1\\)(\d+)\\(?=[.)])/g, "\n$1")
      // The backslash would belong to the address.
      .replace(/((?:https?:|www\.|@)\S*)\\\n/g, "$1  \n")
  );
}

/**
 * Only texts are code: between its signs, all else would be lost. The ends of lines are letters in code, and stay so when
 * it comes into a paragraph.
 */
function asWritten(node: Node): Node | Node[] {
  const { text, marks, type } = node;
  const others = marks.filter((mark) => mark.type.name !== "code");
  if (text === undefined) return node.mark(others);
  if (!text.includes("\n")) return node;
  const lineBreak = type.schema.node("hardBreak", null, undefined, others);
  return text
    .split("\n")
    .flatMap((line, index) => [
      ...(index > 0 ? [lineBreak] : []),
      ...(line ? [type.schema.text(line, marks)] : []),
    ]);
}

/** `open` are the marks around all of the nodes. */
function writeMarked(nodes: readonly Node[], open: readonly Mark[], writing: Writing): string {
  const { escaping, splitsAtLinks, isInRow } = writing;
  const linkOf = ({ marks }: Node) => marks.find(({ type }) => type.name === "link");
  let text = "";
  for (let index = 0; index < nodes.length; ) {
    const node = nodes[index] as Node;
    const inner = node.marks.filter((mark) => !mark.isInSet(open));
    const spans = inner.map((mark) => {
      let end = index + 1;
      const goesOn = (other: Node) =>
        mark.type.name === "code"
          ? Mark.sameSet(other.marks, node.marks)
          : mark.isInSet(other.marks) && !(splitsAtLinks && linkOf(other) !== linkOf(node));
      while (end < nodes.length && goesOn(nodes[end] as Node)) end++;
      const { name } = mark.type;
      // A link that is its text has no words around it that could hold other marks.
      const isBare = name === "link" && isBareLink(mark, node.textContent);
      const order = isBare ? markOrder.length : markOrder.indexOf(name);
      return { mark, end, order, isCode: name === "code" };
    });
    const [widest] = spans.sort(
      (a, b) => Number(a.isCode) - Number(b.isCode) || b.end - a.end || a.order - b.order,
    );
    if (!widest) {
      const isFirst = !isInRow && (!text || text.endsWith("\n"));
      const leaf = writeLeaf(node, escaping, isFirst);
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
      text += wrap(writeMarked(group, [...open, mark], writing), mark, group, escaping);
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
    default:
      return escapeWords(text, escaping, isFirst);
  }
}

function escapeWords(line: string, escaping: Escaping, isFirst: boolean): string {
  const found = formula.exec(line);
  const words = line.slice(0, found?.index);
  // Only at the start of a line can some signs make a block.
  const text = isFirst ? escaped[escaping](words) : escaped[escaping](`x${words}`).slice(1);
  if (!found) return text;
  const [kept] = found;
  return text + kept + escapeWords(line.slice(words.length + kept.length), escaping, false);
}

/** Marks hold no blanks or ends of lines at their own ends: "** a**" would stay as it is written. */
function wrap(text: string, mark: Mark, nodes: readonly Node[], escaping: Escaping): string {
  const [, before = "", inner = "", after = ""] =
    /^((?:\\\n|\s)*)(.*?)((?:\\\n|\s)*)$/s.exec(text) ?? [];
  if (!inner) return text;
  if (mark.type.name === "link") {
    const { reference } = mark.attrs;
    const name = reference === inner ? "" : reference;
    if (name !== null) return `${before}[${inner}][${name}]${after}`;
    const label = nodes.map(({ textContent }) => textContent).join("");
    if (isBareLink(mark, label)) {
      // The signs behind it could else belong to it.
      const isApart = mark.attrs.isBare === "autolink" || escaping === "everything";
      const isEnclosed = isApart && autolink.test(label);
      return before + (isEnclosed ? `<${label}>` : label.trim()) + after;
    }
    return `${before}[${inner}](${addressOf(mark.attrs)})${after}`;
  }
  // Next to the stars of bold words, those of italic ones would count to them.
  const isItalic = mark.type.name === "italic";
  const sign = isItalic && escaping === "everything" ? "_" : (signsOf[mark.type.name] ?? "");
  return before + sign + inner + sign + after;
}

/** An address that can stand between "<" and ">". */
const autolink = /^([a-z][a-z\d+.-]+:[^\s<>]*|[\w.+-]+@[\w.-]+)$/i;

/** An address that is a link by itself. */
export function isBareLink({ attrs }: Mark, label: string): boolean {
  // Words can be typed over the address.
  if (!/^(\w+:\/\/|mailto:|www\.|[^\s@]+@)/i.test(label.trim())) return false;
  const bare = (text: string) => text.trim().replace(/^(https?:\/\/|mailto:)/, "");
  return attrs.isBare || bare(attrs.href) === bare(label);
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
  const pad = /^`|`$|^ .*[^ ].* $/.test(code) ? " " : "";
  return fence + pad + code + pad + fence;
}

function indented(text: string, indent: string): string {
  return text.replace(/\n(?=[^\n])/g, `\n${indent}`);
}
