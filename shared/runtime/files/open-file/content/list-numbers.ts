import type { Token } from "markdown-it";
import { noteOwnNumbers } from "../../../../sync/markdown/own-numbers.ts";
import { createMarkdownParser } from "../../../../sync/markdown/parse-markdown.ts";

/** Stands before the number of an item that only counts. It is a blank, so that the item is still one. */
const countMark = "\u1680";

const itemStart = /^([ \t]*)(\u1680?)(\d+)(?=[.)])/;

const parser = createMarkdownParser({ html: true });

/** All items of a list that is numbered through get its first number, so that a further one changes none of them. */
export function withoutCount(markdown: string): string {
  return changeNumbers(markdown, (items) => {
    const [first = 0] = items.map(({ number }) => number);
    const isCounted = items.every(({ number, isOwn }, index) => !isOwn && number === first + index);
    return isCounted && items.length > 1 ? items.map(() => `${countMark}${first}`) : null;
  });
}

/** Counts the items again. What has become another list keeps the numbers that somebody gave it. */
export function withCount(text: string): string {
  const counted = changeNumbers(text, (items) => {
    if (!items.some(({ isCounted }) => isCounted)) return null;
    const own = items.filter(({ isCounted }) => !isCounted);
    // Who adds an item to a text may leave the others as they are, which makes one number stand there twice.
    const isList = own.every(({ number }, index) => {
      return index === 0 || [0, 1].includes(number - (own[index - 1]?.number ?? 0));
    });
    let next = items[0]?.number ?? 1;
    return items.map(({ number, isCounted }) => {
      const counted = isCounted || isList ? next : number;
      next = counted + 1;
      return String(counted);
    });
  });
  // What one has made code of is no list.
  return counted.replace(/^([ \t]*)\u1680(?=\d+[.)])/gm, "$1");
}

interface Item {
  /** From its first line to the one behind it. */
  lines: [number, number];
  number: number;
  isOwn: boolean;
  isCounted: boolean;
}

function changeNumbers(text: string, numbersFor: (items: Item[]) => string[] | null): string {
  if (!/^[ \t\u1680]*\d+[.)]/m.test(text)) return text;
  const lines = text.split("\n");
  for (const items of numberedLists(text.replaceAll(countMark, ""), lines)) {
    const numbers = numbersFor(items);
    items.forEach((item, index) => {
      const number = numbers?.[index];
      if (number !== undefined) setNumber(lines, item, number);
    });
  }
  return lines.join("\n");
}

/** The outer ones first. */
function numberedLists(markdown: string, lines: readonly string[]): Item[][] {
  const tokens: Token[] = [];
  parser.block.parse(markdown, parser, {}, tokens);
  noteOwnNumbers(tokens);
  const lists: Item[][] = [];
  const open: Item[][] = [];
  for (const token of tokens) {
    const { type, map } = token;
    if (/^(ordered|bullet)_list_open$/.test(type)) open.push([]);
    if (/^(ordered|bullet)_list_close$/.test(type)) open.pop();
    const list = open.at(-1);
    if (type !== "list_item_open" || !list || !map) continue;
    const [, , mark, number] = itemStart.exec(lines[map[0]] ?? "") ?? [];
    if (list.length === 0) lists.push(list);
    const isOwn = token.attrGet("value") !== null;
    list.push({ lines: map, number: Number(number), isOwn, isCounted: Boolean(mark) });
  }
  // Some items stand behind the sign of another one.
  return lists.filter((list) => list.every(({ number }) => !Number.isNaN(number)));
}

/** What else the item holds is indented by the width of its number. */
function setNumber(lines: string[], { lines: [from, to] }: Item, number: string) {
  const first = lines[from] ?? "";
  const [start = "", indent = "", , before = ""] = itemStart.exec(first) ?? [];
  lines[from] = indent + number + first.slice(start.length);
  const wider = number.replace(countMark, "").length - before.length;
  const inner = " ".repeat(indent.length + before.length + 2);
  if (wider === 0) return;
  for (let index = from + 1; index < to; index++) {
    const line = lines[index] ?? "";
    if (!line.startsWith(inner)) continue;
    lines[index] = wider > 0 ? " ".repeat(wider) + line : line.slice(-wider);
  }
}
