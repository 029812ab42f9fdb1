import type { Node, Schema } from "@tiptap/pm/model";
import { EditorState } from "@tiptap/pm/state";
import { BlockGaps, type WrittenUnit } from "./block-gaps.ts";
import { BlockWriter } from "./block-writer.ts";
import { isLikeMarker, sourceOf, type Unit, unitsOf } from "./document-units.ts";
import { type BlockSource, readMarkdown } from "./read-markdown.ts";

/** Where a block stands in the text. */
export interface BlockPlace extends Unit {
  start: number;
  end: number;
}

/** Stands in no text, and means nothing to markdown. */
const placeMark = "\uFDD0";

interface Written {
  marker: string;
  text: string;
}

/** How an item stood in the document that was last read. */
interface ItemPlace {
  marker: string;
  above: BlockSource | null;
  below: BlockSource | null;
}

const isBullet = (marker: string) => /^ *[-+*] /.test(marker);

/**
 * Reads a markdown text into an editor's document, and writes that. A block that nobody has changed is written
 * as it stood; in a changed one, all stays that still says the same. The editor never changes a block in place,
 * so what each is written as is kept beside it, and a key writes only its own block.
 */
export class MarkdownDocument {
  private readonly written = new WeakMap<Node, Written>();
  private readonly items = new WeakMap<BlockSource, ItemPlace>();
  private readonly writer: BlockWriter;
  private readonly gaps: BlockGaps;
  /** How the text ends, whatever its last block is. */
  private end = "";
  private lineEnd = "\n";

  constructor(private readonly schema: Schema) {
    this.writer = new BlockWriter(schema);
    this.gaps = new BlockGaps(this.writer);
  }

  read(text: string): Node {
    const { doc, references } = readMarkdown(this.schema, text);
    this.writer.references = references;
    this.lineEnd = /\r\n/.test(text) && !/[^\r]\n/.test(text) ? "\r\n" : "\n";
    this.adopt(doc);
    return doc;
  }

  /** Takes the blocks of a document for what their sources say. */
  adopt(doc: Node) {
    const units = unitsOf(doc).map((unit) => ({ ...unit, text: sourceOf(unit.node)?.text ?? "" }));
    const sourceAt = (index: number) => (units[index] ? sourceOf(units[index].node) : null);
    units.forEach((unit, index) => {
      const { node, marker, text } = unit;
      this.written.set(node, { marker, text });
      const next = units[index + 1];
      if (next) this.gaps.adopt(unit, next);
      const source = sourceOf(node);
      if (!source) return;
      this.end = source.gap;
      this.gaps.last = source;
      this.writer.setMarker(source, marker);
      if (!isBullet(marker)) return;
      this.items.set(source, { marker, above: sourceAt(index - 1), below: sourceAt(index + 1) });
    });
  }

  /** `places` gets those of all blocks that have a text. */
  write(doc: Node, places?: BlockPlace[]): string {
    const parts: string[] = [];
    let length = 0;
    let last: WrittenUnit | null = null;
    for (const unit of this.placedUnits(doc)) {
      const { node, list, marker, position } = unit;
      const written: WrittenUnit = { node, list, marker, position, text: this.textOf(unit) };
      // Markdown has no empty paragraphs.
      if (!written.text) continue;
      const gap = last ? this.withLineEnds(this.gaps.between(last, written)) : "";
      const start = length + gap.length;
      length = start + written.text.length;
      parts.push(gap, written.text);
      places?.push({ node, list, marker, position, start, end: length });
      last = written;
    }
    const isBlank = doc.childCount === 1 && sourceOf(doc.child(0))?.text === "";
    if (last || isBlank) parts.push(this.end);
    return parts.join("");
  }

  /** How far into the text a place of the document is. */
  offsetAt(doc: Node, position: number): number {
    const { doc: marked } = EditorState.create({ doc }).tr.insertText(placeMark, position);
    return Math.max(0, this.write(marked).indexOf(placeMark));
  }

  /** The place of the document that is so far into its text, or near to that. */
  positionAt(doc: Node, offset: number): number {
    const places: BlockPlace[] = [];
    const text = this.write(doc, places);
    const place = places.findLast(({ start }) => start <= offset) ?? places[0];
    if (!place) return 0;
    const { start, end, position } = place;
    const block = text.slice(start, end);
    const within = Math.min(Math.max(offset - start, 0), block.length);
    // In the address of a link or behind a row of a table no word can stand. Then those before it tell.
    const words = [...block.slice(0, within).matchAll(/[\p{L}\p{N}]+/gu)].slice(-10).reverse();
    for (const at of [within, ...words.map((word) => word.index + word[0].length)]) {
      const found = this.findMark(block.slice(0, at) + placeMark + block.slice(at), start === 0);
      if (found !== null) return position + found;
    }
    return position;
  }

  /** How far into the only block of a text it is. */
  private findMark(text: string, isStart: boolean): number | null {
    const { doc } = this.writer.readPart(text, isStart);
    let found: number | null = null;
    doc.descendants((node, position) => {
      const index = node.text?.indexOf(placeMark) ?? -1;
      if (index >= 0) found = position + index - (unitsOf(doc)[0]?.position ?? 0);
    });
    return found;
  }

  /** When two lists become one, their items keep the signs that they have. One that has moved takes those of its list. */
  private placedUnits(doc: Node): Unit[] {
    const units = unitsOf(doc);
    const sourceAt = (index: number) => (units[index] ? sourceOf(units[index].node) : null);
    return units.map((unit, index) => {
      const source = sourceOf(unit.node);
      const place = source && this.items.get(source);
      if (!place || place.marker === unit.marker || !isBullet(unit.marker)) return unit;
      const hasStayed = place.above === sourceAt(index - 1) || place.below === sourceAt(index + 1);
      return hasStayed ? { ...unit, marker: place.marker } : unit;
    });
  }

  private textOf(unit: Unit): string {
    const { node, marker } = unit;
    const known = this.written.get(node);
    if (known && isLikeMarker(known.marker, marker)) return known.text;
    const text = this.withLineEnds(this.writer.write(unit));
    this.written.set(node, { marker, text });
    return text;
  }

  /** Where some lines end in one way and some in the other, each stays as it is. */
  private withLineEnds(text: string): string {
    return this.lineEnd === "\n" ? text : text.replace(/\r?\n/g, this.lineEnd);
  }
}
