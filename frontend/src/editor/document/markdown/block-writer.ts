import { Fragment, type Node, type Schema } from "@tiptap/pm/model";
import type { Env } from "markdown-it";
import { addressNamed, footnoteStart } from "./document-parser.ts";
import { isLikeMarker, sourceOf, type Unit, unitsOf } from "./document-units.ts";
import { type Edit, editsBetween, mergeText } from "./merge-text.ts";
import { withPlainEnds } from "./plain-ends.ts";
import { type BlockSource, type ReadDocument, readPart } from "./read-markdown.ts";
import { meaningOf } from "./text-meaning.ts";
import { type Escaping, type Writing, writeBlock, writeItem } from "./write-markdown.ts";
import { formOf } from "./written-form.ts";

/** What a block was before anyone changed it. */
interface Origin {
  unit: Unit;
  meaning: string;
  write(writing: Writing): OwnText;
}

/** A block in our form, and what its source has in another one. */
interface OwnText {
  text: string;
  differences: Edit[];
}

const noForm = () => null;

/** Of cells, nearly all are only such words and numbers. */
const plainWords = /^[\p{L}\p{N}\p{Sc}\s.,;%()+–-]*$/u;

/** Writes blocks that somebody has changed. Each is read back before it counts as written. */
export class BlockWriter {
  /** The definitions of the document, which make links in all its blocks. */
  references: Env["references"] = {};
  private readonly origins = new WeakMap<BlockSource, Origin | null>();
  private readonly markers = new WeakMap<BlockSource, string>();
  private readonly escapings = new WeakMap<Node, Escaping>();

  constructor(private readonly schema: Schema) {}

  /** In its list, other items may have other blanks than the text of a block shows. */
  setMarker(source: BlockSource, marker: string) {
    this.markers.set(source, marker);
  }

  /** The least escaped text that means what the block says, with as much of its source as that allows. */
  write(unit: Unit): string {
    const { node, marker } = unit;
    if (node.type.name === "sourceBlock") return node.textContent;

    const source = sourceOf(node);
    const origin = source?.text ? this.originOf(source) : null;
    const isOwn = origin && isLikeMarker(origin.unit.marker, marker);
    const said = meaningOf(node);
    if (source && isOwn && origin.meaning === said) return source.text;
    if (!said) return "";
    // It is read as source text, which has no signs to escape, nor any at the end of a line.
    if (node.type.name === "paragraph" && !unit.list && footnoteStart.test(node.textContent)) {
      return writeOne(unit, { escaping: "nothing", formOf: noForm }).replace(/(\\| {2})\n/g, "\n");
    }

    const refused = new Set<string>();
    for (const [written, writing] of this.waysToWrite(node)) {
      const meaning = meaningOf(written);
      const own = writeOne({ ...unit, node: written }, writing);
      const before = origin?.write(writing);
      const texts = before ? mergeText(before.text, own, before.differences) : [own];
      for (const text of texts) {
        if (refused.has(text)) continue;
        const read = this.readUnit(text);
        if (read?.marker.trim() === marker.trim() && meaningOf(read.node) === meaning) return text;
        refused.add(text);
      }
    }
    return writeOne(unit, { escaping: "everything", formOf: noForm, escapingOf: this.escapingOf });
  }

  readPart(text: string, isStart = false): ReadDocument {
    return readPart(this.schema, text, this.references, isStart);
  }

  /** The most readable first. */
  private *waysToWrite(block: Node): Iterable<[Node, Writing]> {
    const { escapingOf } = this;
    const node = this.withKnownNames(block);
    const source = sourceOf(block);
    // What has moved here from another block comes as it stood there.
    const formOfMoved = (inner: Node) => formOf(inner, source);
    yield [node, { escaping: "nothing", formOf: formOfMoved }];
    yield [node, { escaping: "signs", formOf: formOfMoved, escapingOf }];
    yield [node, { escaping: "nothing", formOf: noForm }];
    yield [node, { escaping: "signs", formOf: noForm, escapingOf }];
    const plain = withPlainEnds(node);
    yield [plain, { escaping: "nothing", formOf: noForm, splitsAtLinks: true }];
    yield [plain, { escaping: "signs", formOf: noForm, splitsAtLinks: true, escapingOf }];
    yield [node, { escaping: "everything", formOf: noForm }];
  }

  private readonly escapingOf = (cell: Node): Escaping => {
    if (plainWords.test(cell.textContent) && cell.child(0).childCount <= 1) return "nothing";
    const known = this.escapings.get(cell);
    if (known) return known;
    const table = this.schema.node("table", null, this.schema.node("tableRow", null, cell));
    const said = meaningOf(table);
    const isEnough = (escaping: Escaping) => {
      const read = this.readUnit(writeBlock(table, { escaping, formOf: noForm }));
      return read !== null && meaningOf(read.node) === said;
    };
    const least = (["nothing", "signs"] as const).find(isEnough) ?? "everything";
    this.escapings.set(cell, least);
    return least;
  };

  /** A link can come back, or from another document, when the definition of its name has gone. */
  private withKnownNames(node: Node): Node {
    if (!node.isText) {
      const children = node.children.map((child) => this.withKnownNames(child));
      const isSame = children.every((child, index) => child === node.child(index));
      return isSame ? node : node.copy(Fragment.from(children));
    }
    const marks = node.marks.map((mark) => {
      const { href, reference } = mark.attrs;
      const isKnown = !reference || addressNamed(reference, this.references) === href;
      return isKnown ? mark : mark.type.create({ ...mark.attrs, reference: null });
    });
    return marks.every((mark, index) => mark === node.marks[index]) ? node : node.mark(marks);
  }

  private originOf(source: BlockSource): Origin | null {
    const known = this.origins.get(source);
    if (known !== undefined) return known;
    const read = this.readUnit(source.text);
    const unit = read && { ...read, marker: this.markers.get(source) ?? read.marker };
    const written = new Map<string, OwnText>();
    const origin = unit && {
      unit,
      meaning: meaningOf(unit.node),
      write({ escaping, splitsAtLinks = false, escapingOf }: Writing) {
        const way = `${escaping} ${splitsAtLinks}`;
        const known = written.get(way);
        if (known) return known;
        const text = writeOne(unit, { escaping, splitsAtLinks, escapingOf, formOf: noForm });
        const own = { text, differences: editsBetween(text, source.text) };
        written.set(way, own);
        return own;
      },
    };
    this.origins.set(source, origin);
    return origin;
  }

  private readUnit(text: string): Unit | null {
    const units = unitsOf(this.readPart(text).doc);
    return units.length === 1 ? (units[0] ?? null) : null;
  }
}

function writeOne({ node, list, marker }: Unit, writing: Writing): string {
  return list ? writeItem(node, marker, writing) : writeBlock(node, writing);
}
