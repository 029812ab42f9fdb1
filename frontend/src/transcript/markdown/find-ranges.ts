import { foldLetters } from "#shared/fold-letters.ts";
import { findOccurrences } from "#shared/sync/find-occurrences.ts";
import type { MarkdownNode, MarkedRange, TextRange } from "#shared/sync/markdown/nodes.ts";
import { walkVisibleText } from "#shared/sync/markdown/visible-text.ts";
import type { SearchTier } from "#shared/sync/search-text.ts";

/** One hit of find in the searchable text of a segment. */
export interface FindMatch {
  text: string;
  tier?: SearchTier;
  range: TextRange & { active?: boolean };
}

/** Hits go by their number, not by their place: what is drawn may be ahead of what was searched. */
export interface FindSpec {
  term: string;
  activeOrdinals: number[];
}

export function buildFindSpecs(matches: readonly FindMatch[]): FindSpec[] {
  const specs = new Map<string, FindSpec & { count: number }>();
  for (const { text, range } of matches) {
    const term = text.slice(range.start, range.end);
    if (!term) continue;
    const key = foldLetters(term);
    const spec = specs.get(key) ?? { term, activeOrdinals: [], count: 0 };
    specs.set(key, spec);
    if (range.active) spec.activeOrdinals.push(spec.count);
    spec.count++;
  }
  return [...specs.values()];
}

export function findRanges(text: string, specs: readonly FindSpec[]): MarkedRange[] {
  return mergeRanges(
    specs.flatMap(({ term, activeOrdinals }) =>
      findOccurrences(text, term).map((range, ordinal) => ({
        ...range,
        active: activeOrdinals.includes(ordinal),
      })),
    ),
  );
}

function mergeRanges(ranges: readonly MarkedRange[]): MarkedRange[] {
  const merged: MarkedRange[] = [];
  for (const range of ranges.toSorted((a, b) => a.start - b.start || b.end - a.end)) {
    const last = merged.at(-1);
    if (last && range.start < last.end) {
      last.end = Math.max(last.end, range.end);
      last.active ||= range.active;
    } else {
      merged.push({ ...range });
    }
  }
  return merged;
}

/** The parts of the ranges that lie in a piece of their text, counted from its start. */
export function rangesWithin(
  ranges: readonly MarkedRange[],
  start: number,
  length: number,
): MarkedRange[] {
  return ranges
    .filter((range) => range.end > start && range.start < start + length)
    .map((range) => ({
      start: Math.max(0, range.start - start),
      end: Math.min(length, range.end - start),
      active: range.active,
      continues: range.continues || range.start < start,
    }));
}

/** The blocks with the hits marked in their texts; those without a hit stay the same objects. */
export function withFindMarks(
  blocks: readonly MarkdownNode[],
  matches: readonly FindMatch[] | undefined,
): readonly MarkdownNode[] {
  if (!matches?.length) return blocks;
  const ranges = findRanges(walkVisibleText(blocks).text, buildFindSpecs(matches));
  return walkVisibleText(blocks, (leaf, start) => {
    const marks = rangesWithin(ranges, start, leaf.text.length);
    return marks.length > 0 ? { ...leaf, marks } : leaf;
  }).blocks;
}
