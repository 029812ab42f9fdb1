import type { Attrs, Mark, Node, Schema } from "@tiptap/pm/model";
import type { Env, Token } from "markdown-it";
import { parseMentionLink } from "#shared/url/parse-mention-link.ts";
import { parseDocument, SOURCE_TOKEN } from "./document-parser.ts";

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

/** Makes an editor's document of markdown. `references` are definitions that stand elsewhere. */
export function readMarkdown(
  schema: Schema,
  text: string,
  references: Env["references"] = {},
): ReadDocument {
  const env: Env = { references: Object.create(references) };
  const tokens = parseDocument(text, env);
  const startLines = tokens.filter(startsUnit).map(({ map }) => map?.[0] ?? 0);
  const reader = new TokenReader(schema, tokens, cutSources(text, startLines));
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

const isList = (type: string) => type === "bullet_list_open" || type === "ordered_list_open";

function cutSources(text: string, startLines: readonly number[]): BlockSource[] {
  const lineStarts = [0, ...Array.from(text.matchAll(lineEnd), (end) => end.index + end[0].length)];
  return startLines.map((line, index) => {
    const start = index === 0 ? 0 : lineStarts[line];
    const next = startLines[index + 1];
    const whole = text.slice(start, next === undefined ? undefined : lineStarts[next]);
    const own = whole.trimEnd();
    return { text: own, gap: whole.slice(own.length), isInList: false };
  });
}

class TokenReader {
  private next = 0;
  private unit = 0;

  constructor(
    private readonly schema: Schema,
    private readonly tokens: readonly Token[],
    private readonly sources: readonly BlockSource[],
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
    const { schema } = this;
    const attrs = token.level === 0 ? { source: this.sources[this.unit++] } : {};
    switch (token.type) {
      case "heading_open":
        return schema.node("heading", { ...attrs, level: Number(token.tag[1]) }, this.readWords());
      case "blockquote_open":
        return schema.node("blockquote", attrs, this.readFilled());
      case "fence":
      case "code_block": {
        const language = token.info.trim() || null;
        return schema.node("codeBlock", { ...attrs, language }, this.textOf(token));
      }
      case SOURCE_TOKEN:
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
    const isOuter = list.level === 0;
    const lists: { isTask: boolean; items: Node[]; numbers: number[]; sources: BlockSource[] }[] =
      [];
    const isOrdered = list.type === "ordered_list_open";
    for (let token = this.take(); token?.type === "list_item_open"; token = this.take()) {
      const isTask = Boolean(token.meta);
      let run = lists.at(-1);
      if (run?.isTask !== isTask) {
        run = { isTask, items: [], numbers: [], sources: [] };
        lists.push(run);
      }
      const source = isOuter ? this.sources[this.unit++] : undefined;
      const previous = run.sources.at(-1);
      if (previous) previous.isInList = true;
      if (source) run.sources.push(source);
      run.numbers.push(Number(token.info) || 0);
      const attrs = { source: source ?? null, ...token.meta };
      run.items.push(
        this.schema.node(isTask ? "taskItem" : "listItem", attrs, this.readFilled(isTask)),
      );
    }
    return lists.map(({ isTask, items, numbers }) => {
      const type = isTask ? "taskList" : isOrdered ? "orderedList" : "bulletList";
      const attrs = isOrdered ? { start: numbers[0], step: stepOf(numbers) } : {};
      return this.schema.node(type, { ...attrs, sign: list.markup }, items);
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
            isBare: token.info === "auto",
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
        pushText(" ");
      } else if (token.type === "code_inline") {
        if (token.content) {
          nodes.push(schema.text(token.content, schema.mark("code").addToSet(marks)));
        }
      } else if (mark && token.nesting === 1) {
        marks = schema.mark(mark).addToSet(marks);
      } else if (mark && token.nesting === -1) {
        marks = marks.filter(({ type }) => type.name !== mark);
      } else {
        pushText(token.content);
      }
    }
    return nodes;
  }

  private textOf({ type, content, map }: Token): Node[] {
    const [start = 0, end = 0] = map ?? [];
    // Blank lines behind a fence that nothing closes are those at the end of the text.
    const isOpen = type === "fence" && content.split("\n").length === end - start;
    const text = content.replace(isOpen ? /\s+$/ : /\n$/, "");
    return text ? [this.schema.text(text)] : [];
  }
}

const markNames: Record<string, string> = { strong: "bold", em: "italic", s: "strike" };

/** The parser takes names of files, such as "notes.md", for addresses. */
const isGuessed = (link: Token, label: string) =>
  link.markup === "linkify" && !/^(\w+:|www\.)|@/i.test(label);

function stepOf([first = 1, second = first + 1, ...others]: readonly number[]): number | null {
  const step = second - first;
  const isRegular = others.every((number, index) => number === second + step * (index + 1));
  return isRegular && (step === 0 || step === 1) ? step : null;
}
