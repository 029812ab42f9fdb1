import { Fragment, type Node, type Schema } from "@tiptap/pm/model";
import type { Env } from "markdown-it";
import { addressNamed } from "./document-parser.ts";
import { mergeText } from "./merge-text.ts";
import { type BlockSource, type ReadDocument, readMarkdown } from "./read-markdown.ts";
import { meaningOf } from "./text-meaning.ts";
import { type Escaping, escapings, markerOf, writeBlock, writeItem } from "./write-markdown.ts";

/** A block, or an item of an outer list. */
export interface Unit {
  node: Node;
  list: Node | null;
  /** The sign of an item. */
  marker: string;
  /** In its document. */
  position: number;
}

/** Where a block stands in the text. */
export interface BlockPlace extends Unit {
  start: number;
  end: number;
}

interface Written {
  marker: string;
  text: string;
  /** What stands between this block and the one that was next to it. */
  next: Node | null;
  gap: string;
}

/** What a block was before anyone changed it. */
interface Origin {
  unit: Unit;
  meaning: string;
  write(escaping: Escaping): string;
}

/**
 * Reads a markdown text into an editor's document, and writes that. A block that nobody has changed is written
 * as it stood; in a changed one, all stays that still says the same. The editor never changes a block in place,
 * so what each is written as is kept beside it, and a key writes only its own block.
 */
export class MarkdownDocument {
  private readonly written = new WeakMap<Node, Written>();
  private readonly origins = new WeakMap<BlockSource, Origin | null>();
  private references: Env["references"] = {};
  /** How the text ends, whatever its last block is. */
  private end = "";

  constructor(private readonly schema: Schema) {}

  read(text: string): Node {
    const { doc, references } = readMarkdown(this.schema, text);
    this.references = references;
    this.adopt(doc);
    return doc;
  }

  /** Takes the blocks of a document for what their sources say. */
  adopt(doc: Node) {
    const units = unitsOf(doc);
    units.forEach(({ node, marker }, index) => {
      const source = sourceOf(node);
      const next = units[index + 1]?.node ?? null;
      const gap = source?.gap ?? "";
      this.written.set(node, { marker, text: source?.text ?? "", next, gap });
      if (source) this.end = gap;
    });
  }

  /** `places` gets those of all blocks that have a text. */
  write(doc: Node, places?: BlockPlace[]): string {
    const parts: string[] = [];
    let length = 0;
    let last: Unit | null = null;
    for (const unit of unitsOf(doc)) {
      const own = this.textOf(unit);
      // Markdown has no empty paragraphs.
      if (!own) continue;
      const gap = last ? this.gapBetween(last, unit) : "";
      const start = length + gap.length;
      length = start + own.length;
      parts.push(gap, own);
      places?.push({ ...unit, start, end: length });
      last = unit;
    }
    const isBlank = doc.childCount === 1 && sourceOf(doc.child(0))?.text === "";
    if (last || isBlank) parts.push(this.end);
    return parts.join("");
  }

  private textOf(unit: Unit): string {
    const { node, marker } = unit;
    const known = this.written.get(node);
    if (known?.marker === marker) return known.text;
    const text = this.writeUnit(unit);
    this.written.set(node, { marker, text, next: null, gap: "" });
    return text;
  }

  private gapBetween(unit: Unit, next: Unit): string {
    const known = this.written.get(unit.node);
    if (known?.next === next.node) return known.gap;
    const gap = this.findGap(unit, next);
    if (known) Object.assign(known, { next: next.node, gap });
    return gap;
  }

  private findGap(unit: Unit, next: Unit): string {
    const isInList = unit.list !== null && unit.list === next.list;
    const source = sourceOf(unit.node);
    if (isInList) {
      const isLike = (item: Node) => sourceOf(item)?.isInList === true;
      const like = isLike(unit.node) ? unit.node : unit.list?.children.find(isLike);
      return (like && sourceOf(like)?.gap) ?? "\n";
    }
    const [, fence] = /^ *(`{3,}|~{3,})/.exec(this.textOf(unit)) ?? [];
    // A fence that nothing closes would take in whatever follows.
    if (fence && this.readPart(`${this.textOf(unit)}\n\nnext`).startLines.length === 1) {
      return `\n${fence}\n\n`;
    }
    // Tasks among other items are lists of their own here, and one list in the text.
    const isOneList = unit.list?.type !== next.list?.type && signOf(unit) === signOf(next);
    if (!source?.gap || source.isInList) return isOneList ? source?.gap || "\n" : "\n\n";
    // Without a blank line, what is there now may go on with the block above.
    const above = this.textOf(unit) + source.gap;
    const { startLines } = this.readPart(above + this.textOf(next));
    return startLines.includes(above.split("\n").length - 1) ? source.gap : "\n\n";
  }

  /** The least escaped text that means what the block says, with as much of its source as that allows. */
  private writeUnit(unit: Unit): string {
    const { node, marker } = unit;
    if (node.type.name === "sourceBlock") return node.textContent;

    const meaning = meaningOf(node);
    const source = sourceOf(node);
    const origin = source?.text ? this.originOf(source) : null;
    if (source && origin?.unit.marker === marker && origin.meaning === meaning) return source.text;
    const isSame = (text: string) => {
      const read = this.readUnit(text);
      return read?.marker === marker && meaningOf(read.node) === meaning;
    };
    const written = { ...unit, node: this.withKnownNames(node) };
    for (const escaping of escapings) {
      const plain = writeOne(written, escaping);
      const texts =
        source && origin ? mergeText(origin.write(escaping), plain, source.text) : [plain];
      for (const text of texts) if (isSame(text)) return text;
    }
    return writeOne(written, "signs");
  }

  /** A link can come back, or from another document, when the definition of its name has gone. */
  private withKnownNames(node: Node): Node {
    if (!node.isText) {
      return node.copy(Fragment.from(node.children.map((child) => this.withKnownNames(child))));
    }
    const marks = node.marks.map((mark) => {
      const { href, reference } = mark.attrs;
      const isKnown = !reference || addressNamed(reference, this.references) === href;
      return isKnown ? mark : mark.type.create({ ...mark.attrs, reference: null });
    });
    return node.mark(marks);
  }

  private originOf(source: BlockSource): Origin | null {
    const known = this.origins.get(source);
    if (known !== undefined) return known;
    const unit = this.readUnit(source.text);
    const written = new Map<Escaping, string>();
    const origin = unit && {
      unit,
      meaning: meaningOf(unit.node),
      write(escaping: Escaping) {
        const text = written.get(escaping) ?? writeOne(unit, escaping);
        written.set(escaping, text);
        return text;
      },
    };
    this.origins.set(source, origin);
    return origin;
  }

  private readUnit(text: string): Unit | null {
    const units = unitsOf(this.readPart(text).doc);
    return units.length === 1 ? (units[0] ?? null) : null;
  }

  private readPart(text: string): ReadDocument {
    return readMarkdown(this.schema, text, this.references);
  }
}

function writeOne({ node, list, marker }: Unit, escaping: Escaping): string {
  return list ? writeItem(node, marker, escaping) : writeBlock(node, escaping);
}

const signOf = ({ marker }: Unit) => marker.replace(/\d+/, "");

export function sourceOf(node: Node): BlockSource | null {
  return node.attrs.source ?? null;
}

export function unitsOf(doc: Node): Unit[] {
  const units: Unit[] = [];
  doc.forEach((block, position) => {
    if (!block.type.name.endsWith("List")) {
      units.push({ node: block, list: null, marker: "", position });
      return;
    }
    block.forEach((item, offset, index) => {
      const marker = markerOf(block, index);
      units.push({ node: item, list: block, marker, position: position + 1 + offset });
    });
  });
  return units;
}
