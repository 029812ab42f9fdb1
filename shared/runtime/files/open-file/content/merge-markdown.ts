import { withCount, withoutCount } from "./list-numbers.ts";
import { mergeApart, mergeOver, mergeParagraphs } from "./merge-texts.ts";

/** As `mergeTexts`. In a document, the lines of both would be one paragraph, and a number only counts the items. */
export function mergeMarkdown(before: string, one: string, other: string): string {
  return withCount(mergeParagraphs(withoutCount(before), withoutCount(one), withoutCount(other)));
}

/** As `mergeApart`, for a document. */
export function mergeMarkdownApart(before: string, one: string, other: string): string | null {
  const merged = mergeApart(withoutCount(before), withoutCount(one), withoutCount(other));
  return merged === null ? null : withCount(merged);
}

/** As `mergeOver`, for a document. */
export function mergeMarkdownOver(before: string, own: string, other: string): string {
  return withCount(mergeOver(withoutCount(before), withoutCount(own), withoutCount(other)));
}
