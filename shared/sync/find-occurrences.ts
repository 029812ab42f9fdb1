import type { TextRange } from "./markdown/nodes.ts";

/** Where the trimmed query stands in a text, whatever the case; no two places overlap. */
export function findOccurrences(text: string, query: string): TextRange[] {
  const term = query.trim();
  if (!term) return [];
  // Not by lower case: that of "İ" is longer, and would move every place behind it.
  const pattern = new RegExp(term.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&"), "giu");
  return Array.from(text.matchAll(pattern), ({ 0: found, index }) => ({
    start: index,
    end: index + found.length,
  }));
}
