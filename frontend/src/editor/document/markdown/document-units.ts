import type { Node } from "@tiptap/pm/model";
import type { BlockSource } from "./read-markdown.ts";
import { markersOf } from "./write-markdown.ts";

/** What is written by itself: a block, or an item of an outer list. */
export interface Unit {
  node: Node;
  list: Node | null;
  /** The sign of an item, with the blanks around it. */
  marker: string;
  /** In its document. */
  position: number;
}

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
    const markers = markersOf(block, false);
    block.forEach((item, offset, index) => {
      const marker = markers[index] ?? "";
      units.push({ node: item, list: block, marker, position: position + 1 + offset });
    });
  });
  return units;
}

const signOf = ({ marker }: Unit) => marker.replace(/\d+/, "").trim();

/** Tasks among other items are lists of their own here, and one list in the text. */
export function isSameList(unit: Unit, next: Unit): boolean {
  if (unit.list === null || signOf(unit) !== signOf(next)) return false;
  return unit.list === next.list || unit.list.type !== next.list?.type;
}

/** Behind their signs, the items of a list can have any blanks. */
export function isLikeMarker(marker: string, other: string): boolean {
  return marker.trimEnd() === other.trimEnd();
}
