import { searchPattern } from "#shared/sync/find-occurrences.ts";

/** Plain text, whatever its letters' case and accents. */
export class TextSearch {
  private readonly pattern: RegExp | null;

  constructor(readonly text: string) {
    this.pattern = text ? searchPattern(text) : null;
  }

  /** Where each match starts. */
  search(text: string): number[] {
    const { pattern } = this;
    const starts: number[] = [];
    if (!pattern) return starts;
    pattern.lastIndex = 0;
    for (const { index } of text.matchAll(pattern)) starts.push(index);
    return starts;
  }

  /** Where the match ends that starts there: "ß" is found as "ss" too. */
  endOf(text: string, start: number): number {
    const { pattern } = this;
    if (!pattern) return start;
    pattern.lastIndex = start;
    return pattern.test(text) ? pattern.lastIndex : start;
  }
}
