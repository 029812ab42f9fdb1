/** Plain text, whose case does not count. */
export class TextSearch {
  private readonly pattern: RegExp | null;

  constructor(readonly text: string) {
    // A pattern goes through a large text many times quicker than a copy of it in lower case is made.
    this.pattern = text ? new RegExp(text.replace(/[\\^$.*+?()[\]{}|/]/g, "\\$&"), "giu") : null;
  }

  /** Where each match starts. */
  search(text: string): number[] {
    const { pattern } = this;
    const starts: number[] = [];
    if (!pattern) return starts;
    pattern.lastIndex = 0;
    // Letters that differ only in case are of the same length here.
    while (pattern.test(text)) starts.push(pattern.lastIndex - this.text.length);
    return starts;
  }
}
