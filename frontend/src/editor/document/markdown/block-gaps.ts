import type { Node } from "@tiptap/pm/model";
import type { BlockWriter } from "./block-writer.ts";
import { listSeparator } from "./document-parser.ts";
import { isSameList, sourceOf, type Unit } from "./document-units.ts";
import type { BlockSource } from "./read-markdown.ts";

/** A unit with its text. */
export interface WrittenUnit extends Unit {
  text: string;
}

interface Gap {
  text: string;
  above: string;
  below: string;
  isInList: boolean;
}

const blankLine = "\n\n";

/** What stands between two blocks: as it was, where that keeps them apart. */
export class BlockGaps {
  /** By the block above. */
  private readonly known = new WeakMap<Node, Gap>();
  /** By the source of the block below. */
  private readonly adopted = new WeakMap<BlockSource, Gap>();
  /** The last block of the text. What stands behind it parts nothing. */
  last: BlockSource | null = null;

  constructor(private readonly writer: BlockWriter) {}

  /** Takes the gap between two blocks for what their sources say. */
  adopt(unit: WrittenUnit, next: WrittenUnit) {
    const text = sourceOf(unit.node)?.gap;
    const below = sourceOf(next.node);
    if (text === undefined) return;
    const gap = this.remember(unit, next, text);
    if (below) this.adopted.set(below, gap);
  }

  between(unit: WrittenUnit, next: WrittenUnit): string {
    const known = this.known.get(unit.node);
    const isKnown = known?.above === unit.text && known.below === next.text;
    if (isKnown && known.isInList === isSameList(unit, next)) return known.text;
    const gap = this.possible(unit, next).find((text) => this.keepsApart(unit, text, next));
    return this.remember(unit, next, gap ?? blankLine + listSeparator + blankLine).text;
  }

  private remember(unit: WrittenUnit, next: WrittenUnit, text: string): Gap {
    const isInList = isSameList(unit, next);
    const gap = { text, above: unit.text, below: next.text, isInList };
    this.known.set(unit.node, gap);
    return gap;
  }

  /** The most fitting first. */
  private possible(unit: WrittenUnit, next: WrittenUnit): string[] {
    const isInList = isSameList(unit, next);
    const source = sourceOf(unit.node);
    const below = sourceOf(next.node);
    const adopted = below && this.adopted.get(below);
    const own = source !== this.last && source?.isInList === isInList ? source.gap : "";
    const before = adopted?.isInList === isInList ? adopted.text : "";
    // The halves of a block that is split have one source.
    const gaps = source === below ? [own, before] : [before, own];
    if (isInList) {
      const like = unit.list?.children.find((item) => sourceOf(item)?.isInList);
      gaps.push((like && sourceOf(like)?.gap) ?? "", "\n");
    }
    gaps.push(blankLine);
    // A fence that nothing closes would take in whatever follows.
    const [, fence] = /^ *(`{3,}|~{3,})/.exec(unit.text) ?? [];
    if (fence) gaps.push(`\n${fence}${blankLine}`);
    return gaps.filter((gap) => gap !== "");
  }

  /** Whether what stands below is read as a block of its own. */
  private keepsApart(unit: WrittenUnit, gap: string, next: WrittenUnit): boolean {
    const isIndented = /^[ \t]/.test(next.text);
    const isCode = unit.node.type.spec.code === true;
    const hasBlankLine = /\n[ \t]*\r?\n/.test(gap);
    if (!isIndented && (isSameList(unit, next) || (hasBlankLine && !isCode))) return true;
    const above = unit.text + gap;
    const { startLines } = this.writer.readPart(above + next.text, unit.position === 0);
    return startLines.includes(above.split("\n").length - 1);
  }
}
