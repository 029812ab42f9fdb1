import { isElement, type MarkdownNode } from "./nodes.ts";
import { type ParsedMarkdown, parseGrowingMarkdown, parseMarkdown } from "./parse-markdown.ts";

/** A last line that has only signs so far: it may become a rule, an item, a fence or bold text. */
const signsOnly = /^[ \t>]*(?:[-=*_+`~#|]+ ?|\d{1,9}[.)]? ?)$/;

const lineEnd = /\r\n?|\n/g;

/**
 * Parses a text that grows at its end. Blocks that nothing can change any more are parsed once and stay
 * the same objects, so a step costs the same however long the text is.
 */
export class MarkdownStream {
  private settledText = "";
  private settled: MarkdownNode[] = [];
  private awaitsDefinitions = false;

  /** The blocks of the whole text, as `parseMarkdown` gives them. */
  readFinished(text: string): MarkdownNode[] {
    if (this.awaitsDefinitions) this.forget();
    return this.read(text, parseMarkdown);
  }

  readGrowing(text: string): MarkdownNode[] {
    const lastLine = text.lastIndexOf("\n") + 1;
    const shown = signsOnly.test(text.slice(lastLine)) ? text.slice(0, lastLine) : text;
    const hasOpenParagraph = !/\n[ \t\r]*\n[ \t]*$/.test(shown.slice(-80));
    return this.read(shown, (part) => parseGrowingMarkdown(part, hasOpenParagraph));
  }

  private read(text: string, parse: (text: string) => ParsedMarkdown): MarkdownNode[] {
    if (text.slice(0, this.settledText.length) !== this.settledText) this.forget();
    const tail = text.slice(this.settledText.length);
    const parsed = parse(tail);
    this.awaitsDefinitions ||= parsed.awaitsDefinitions;
    if (parsed.hasDefinitions) {
      const whole = this.settledText ? parse(text) : parsed;
      this.forget();
      return whole.blocks;
    }

    const blocks = this.settled.concat(parsed.blocks);
    const { count, length } = settledPart(tail, parsed);
    if (count > 0) {
      this.settled = blocks.slice(0, this.settled.length + count);
      this.settledText = text.slice(0, this.settledText.length + length);
    }
    return blocks;
  }

  private forget() {
    this.settledText = "";
    this.settled = [];
    this.awaitsDefinitions = false;
  }
}

/** The blocks before the last one that is sure to start where it does now, and their length. */
function settledPart(text: string, { blocks, startLines }: ParsedMarkdown) {
  if (blocks.length < 2) return { count: 0, length: 0 };
  const lineStarts = [0, ...Array.from(text.matchAll(lineEnd), (end) => end.index + end[0].length)];
  const count = startLines.findLastIndex((line, index) => {
    // Two whole lines tell what any block is: the second may make a table of the first.
    if (line + 2 < lineStarts.length) return true;
    // After a blank line, only a list may still take what follows.
    const isAfterBlank = !text.slice(lineStarts[line - 1], lineStarts[line]).match(/[^ \t\r\n]/);
    return isAfterBlank && !isElement(blocks[index - 1], "ul", "ol");
  });
  return { count, length: lineStarts[startLines[count] ?? 0] ?? 0 };
}
