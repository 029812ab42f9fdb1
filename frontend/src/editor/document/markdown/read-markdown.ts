import type { Attrs, Mark, Node, Schema } from "@tiptap/pm/model";
import type { Env, Token } from "markdown-it";
import { parseMentionLink } from "#shared/url/parse-mention-link.ts";
import { listSeparator, parseDocument, sourceToken } from "./document-parser.ts";
import { notePlace } from "./written-form.ts";

/** How a block stood in its text. Never changed: editor and history hold it as an attribute. */
export interface BlockSource {
  text: string;
  /** The blank lines behind it. */
  gap: string;
  /** What follows is the next item of the same list. */
  isInList: boolean;
}

export interface ReadDocument {
  doc: Node;
  references: Env["references"];
  /** For each block or item of a list, the line that it begins in. */
  startLines: number[];
}

const lineEnd = /\r\n?|\n/g;

/** Of a block's text. All other blanks, such as one that allows no break, are words to markdown. */
const blanksAtEnd = /[ \t\r\n]+$/;

/** Makes an editor's document of markdown. */
export function readMarkdown(schema: Schema, text: string): ReadDocument {
  return read(schema, text, { references: Object.create(null) });
}

/** Reads some blocks of a document, whose definitions may stand elsewhere in it. */
export function readPart(
  schema: Schema,
  text: string,
  references: Env["references"],
  isStart = false,
): ReadDocument {
  return read(schema, text, { references: Object.create(references ?? null), isPart: !isStart });
}

function read(schema: Schema, text: string, env: Env): ReadDocument {
  const all = parseDocument(text, env);
  const tokens = all.filter((token, index) => index === 0 || !isSeparator(token));
  const startLines = tokens.filter(startsUnit).map(lineOf);
  const separators = all.length > tokens.length ? all.slice(1).filter(isSeparator).map(lineOf) : [];
  const sources = cutSources(text, startLines, separators);
  const reader = new TokenReader(schema, tokens, sources, startLines);
  const blocks = reader.readBlocks();
  const empty = () =>
    schema.node("paragraph", { source: { text: "", gap: text, isInList: false } });
  const doc = schema.node("doc", null, blocks.length > 0 ? blocks : [empty()]);
  return { doc, references: env.references, startLines };
}

/** Items of the outermost lists are written each by itself, since a list can be as long as a document. */
function startsUnit({ type, level, nesting }: Token): boolean {
  if (nesting < 0) return false;
  return level === 0 ? !isList(type) : level === 1 && type === "list_item_open";
}

const lineOf = ({ map }: Token) => map?.[0] ?? 0;

const isSeparator = ({ type, level, content }: Token) =>
  type === sourceToken && level === 0 && content.trim() === listSeparator;

const isList = (type: string) => type === "bullet_list_open" || type === "ordered_list_open";

function cutSources(
  text: string,
  startLines: readonly number[],
  separators: readonly number[],
): BlockSource[] {
  const lineStarts = [0, ...Array.from(text.matchAll(lineEnd), (end) => end.index + end[0].length)];
  return startLines.map((line, index) => {
    const start = index === 0 ? 0 : (lineStarts[line] ?? 0);
    const next = startLines[index + 1] ?? lineStarts.length;
    const end = separators.find((separator) => separator > line && separator < next) ?? next;
    const own = text.slice(start, lineStarts[end]).replace(blanksAtEnd, "");
    const gap = text.slice(start + own.length, lineStarts[next]);
    return { text: own, gap, isInList: false };
  });
}

class TokenReader {
  private next = 0;
  private unit = 0;
  /** Behind the signs of all items that are open; null in a quote, whose lines have signs as well. */
  private column: number | null = 0;

  constructor(
    private readonly schema: Schema,
    private readonly tokens: readonly Token[],
    private readonly sources: readonly BlockSource[],
    private readonly startLines: readonly number[],
  ) {}

  /** All up to the end of the block that is open. */
  readBlocks(): Node[] {
    const blocks: Node[] = [];
    for (let token = this.take(); token && token.nesting >= 0; token = this.take()) {
      blocks.push(...(isList(token.type) ? this.readList(token) : [this.readBlock(token)]));
    }
    return blocks;
  }

  private take(): Token | undefined {
    return this.tokens[this.next++];
  }

  private readBlock(token: Token): Node {
    const { column } = this;
    const block = this.makeBlock(token);
    this.column = column;
    this.notePlace(block, token);
    return block;
  }

  private notePlace(node: Node, { map }: Token) {
    const unit = this.unit - 1;
    const source = this.sources[unit];
    if (!source || !map || this.column === null) return;
    const start = unit === 0 ? 0 : (this.startLines[unit] ?? 0);
    const place = { from: map[0] - start, to: map[1] - start, column: this.column };
    notePlace(node, { ...place, source });
  }

  private makeBlock(token: Token): Node {
    const { schema } = this;
    const attrs = token.level === 0 ? { source: this.sources[this.unit++] } : {};
    switch (token.type) {
      case "heading_open":
        return schema.node("heading", { ...attrs, level: Number(token.tag[1]) }, this.readWords());
      case "blockquote_open":
        this.column = null;
        return schema.node("blockquote", attrs, this.readFilled());
      case "fence":
      case "code_block": {
        const language = token.info.trim() || null;
        const isIndented = token.type === "code_block";
        return schema.node("codeBlock", { ...attrs, language, isIndented }, this.textOf(token));
      }
      case sourceToken:
        return schema.node("sourceBlock", attrs, this.textOf(token));
      case "hr":
        return schema.node("horizontalRule", attrs);
      case "table_open":
        return schema.node("table", attrs, this.readRows());
      default:
        return schema.node("paragraph", attrs, this.readWords());
    }
  }

  /** Where only some items have a box, each run of them is a list, for the editor has no mixed ones. */
  private readList(list: Token): Node[] {
    const { column } = this;
    const isOuter = list.level === 0;
    const lists: { isTask: boolean; items: Node[]; numbers: number[] }[] = [];
    let previous: BlockSource | undefined;
    const isOrdered = list.type === "ordered_list_open";
    let sign: string | null = null;
    for (let token = this.take(); token?.type === "list_item_open"; token = this.take()) {
      const isTask = Boolean(token.meta);
      let run = lists.at(-1);
      if (run?.isTask !== isTask) {
        run = { isTask, items: [], numbers: [] };
        lists.push(run);
      }
      const source = isOuter ? this.sources[this.unit++] : undefined;
      if (previous) previous.isInList = true;
      previous = source;
      run.numbers.push(Number(token.info) || 0);
      const attrs = {
        source: source ?? null,
        value: token.attrGet("value") && Number(token.info),
        ...token.meta,
      };
      const own = token.content || `${list.markup} `;
      // Behind fewer blanks, a new item stands in the same list for sure.
      if (sign === null || indentOf(own) < indentOf(sign)) sign = own;
      this.column = column === null ? null : column + token.info.length + own.length;
      const type = isTask ? "taskItem" : "listItem";
      const item = this.schema.node(type, attrs, this.readFilled(isTask));
      this.notePlace(item, token);
      run.items.push(item);
    }
    this.column = column;
    return lists.map(({ isTask, items, numbers }) => {
      const type = isTask ? "taskList" : isOrdered ? "orderedList" : "bulletList";
      const [start, second] = numbers;
      const isCounted = start !== second || items[0]?.attrs.value !== null;
      const attrs = isOrdered ? { start, step: isCounted ? 1 : 0 } : {};
      return this.schema.node(type, { ...attrs, sign, isInner: !isOuter }, items);
    });
  }

  /** A quote or an item with nothing in it has a line for the caret. */
  private readFilled(startsWithWords = false): Node[] {
    const blocks = this.readBlocks();
    const isFilled = startsWithWords ? blocks[0]?.type.name === "paragraph" : blocks.length > 0;
    return isFilled ? blocks : [this.schema.node("paragraph"), ...blocks];
  }

  private readRows(): Node[] {
    const rows: Node[] = [];
    let cells: Node[] = [];
    for (let token = this.take(); token?.type !== "table_close"; token = this.take()) {
      if (token?.type === "tr_open") {
        cells = [];
      } else if (token?.type === "tr_close") {
        rows.push(this.schema.node("tableRow", null, cells));
      } else if (token?.type === "th_open" || token?.type === "td_open") {
        const align = String(token.attrGet("style") ?? "").split(":")[1] ?? null;
        const words = this.schema.node("paragraph", null, this.readWords());
        const type = token.type === "th_open" ? "tableHeader" : "tableCell";
        cells.push(this.schema.node(type, { align }, words));
      }
    }
    return rows;
  }

  /** The words of a block, and its end. */
  private readWords(): Node[] {
    const words = this.take();
    this.take();
    return this.readInline(words?.children?.length ? words.children : [], words?.content ?? "");
  }

  private readInline(tokens: readonly Token[], content: string): Node[] {
    const { schema } = this;
    const nodes: Node[] = [];
    let marks: readonly Mark[] = [];
    const pushText = (text: string) => {
      if (text) nodes.push(schema.text(text, marks));
    };
    // Blocks that lie too deep are not read further.
    if (tokens.length === 0) pushText(content);

    for (let index = 0; index < tokens.length; index++) {
      const token = tokens[index] as Token;
      const mark = markNames[token.tag];
      if (token.type === "link_open") {
        const href = String(token.attrGet("href") ?? "");
        const end = tokens.findIndex((other, at) => at > index && other.type === "link_close");
        const inner = tokens.slice(index + 1, end);
        const label = inner.map(({ content }) => content).join("");
        const mention = parseMentionLink(href, label);
        if (mention) {
          nodes.push(schema.node("mention", mention as unknown as Attrs, undefined, marks));
          index = end;
        } else if (!isGuessed(token, label)) {
          const attrs = {
            href,
            title: token.attrGet("title"),
            isBare: token.info === "auto" && token.markup,
            reference: token.meta?.reference ?? null,
          };
          marks = schema.mark("link", attrs).addToSet(marks);
        }
      } else if (token.type === "link_close") {
        marks = marks.filter(({ type }) => type.name !== "link");
      } else if (token.type === "image") {
        const attrs = { src: token.attrGet("src"), title: token.attrGet("title") };
        const alt = (token.children ?? []).map((inner) => inner.content).join("");
        nodes.push(schema.node("image", { ...attrs, alt }, undefined, marks));
      } else if (token.type === "hardbreak") {
        nodes.push(schema.node("hardBreak", null, undefined, marks));
      } else if (token.type === "softbreak") {
        if (nodes.at(-1)?.type.name !== "hardBreak") pushText(" ");
      } else if (token.type === "code_inline") {
        if (token.content) {
          nodes.push(schema.text(token.content, schema.mark("code").addToSet(marks)));
        }
      } else if (mark && token.nesting === 1) {
        marks = schema.mark(mark).addToSet(marks);
      } else if (mark && token.nesting === -1) {
        marks = marks.filter(({ type }) => type.name !== mark);
      } else {
        // A tag can go on in the next line.
        pushText(token.content.replace(/[ \t]*\n[ \t]*/g, " "));
      }
    }
    return nodes;
  }

  private textOf({ type, content, map }: Token): Node[] {
    const [start = 0, end = 0] = map ?? [];
    // Blank lines behind a fence that nothing closes are those at the end of the text.
    const isOpen = type === "fence" && content.split("\n").length === end - start;
    const text = content.replace(isOpen || type !== "fence" ? blanksAtEnd : /\n$/, "");
    return text ? [this.schema.text(text)] : [];
  }
}

const indentOf = (sign: string) => sign.search(/\S/);

const markNames: Record<string, string> = { strong: "bold", em: "italic", s: "strike" };

/** The parser takes names of files, such as "notes.md", for addresses. */
const isGuessed = (link: Token, label: string) =>
  link.markup === "linkify" && !/^(\w+:|www\.)|@/i.test(label);
