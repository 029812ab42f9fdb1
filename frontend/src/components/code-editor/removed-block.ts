/*
 * Draws the lines that a change removed as a block widget between the lines of the editor. The
 * first piece is drawn at once; the others begin as empty boxes of the right height, and an
 * observer fills each as it nears the view. When only the pointer's state differs, the block that
 * stands is kept and just its class changes.
 */
import type { Language } from "@codemirror/language";
import { type EditorView, WidgetType } from "@codemirror/view";
import { highlightCode } from "@lezer/highlight";
import { editorHighlightStyle } from "./editor-appearance.ts";

const lineHeightPx = 19.5;
const gapPx = 8;
/** A block may have thousands of lines. They are drawn in pieces, each when it nears the view. */
const linesInAPiece = 100;

/** The lines that a change has removed, coloured like the code around them. */
export class RemovedBlockWidget extends WidgetType {
  /**
   * Kept by element, because the widget that is asked to destroy a block need not be the one that
   * drew it: `updateDOM` hands the element on.
   */
  private static readonly observers = new WeakMap<Element, IntersectionObserver>();

  constructor(
    private readonly removedText: string,
    private readonly language: Language | null,
    private readonly hunkId: string,
    private readonly isPointedAt: boolean,
  ) {
    super();
  }

  /**
   * Serves the editor until it has measured the block. Three lines give 3 * 19.5 + 8 = 66.5
   * pixels.
   */
  override get estimatedHeight(): number {
    return this.lines.length * lineHeightPx + gapPx;
  }

  override eq(other: RemovedBlockWidget): boolean {
    return this.hasLinesOf(other) && other.isPointedAt === this.isPointedAt;
  }

  override updateDOM(outer: HTMLElement, _view: EditorView, drawn: RemovedBlockWidget): boolean {
    if (!this.hasLinesOf(drawn)) return false;
    outer.classList.toggle("cm-diff-hunk-active", this.isPointedAt);
    return true;
  }

  toDOM(view: EditorView): HTMLElement {
    const outer = element("cm-diff-removed-outer");
    outer.dataset.hunkId = this.hunkId;
    outer.classList.toggle("cm-diff-hunk-active", this.isPointedAt);
    const gap = element("cm-diff-removed-gap");
    gap.style.height = `${gapPx}px`;
    const block = element("cm-diff-removed-block");
    block.role = "deletion";
    outer.append(gap, block);
    // The getter splits the text at each read, so it is read once here.
    const { lines } = this;
    this.drawLines(block, lines.slice(0, linesInAPiece));
    if (lines.length > linesInAPiece) {
      const observer = this.drawRestLater(block, lines, view.scrollDOM);
      RemovedBlockWidget.observers.set(outer, observer);
    }
    return outer;
  }

  override destroy(outer: HTMLElement) {
    RemovedBlockWidget.observers.get(outer)?.disconnect();
  }

  private get lines(): string[] {
    // One line feed at the end closes the last line and opens no other: "x\n\n" gives "x" and an
    // empty line.
    return this.removedText.replace(/\n$/, "").split("\n");
  }

  /**
   * The language is compared by identity, so a block drawn without a parser is drawn again when
   * one is there.
   */
  private hasLinesOf({ removedText, language, hunkId }: RemovedBlockWidget): boolean {
    return removedText === this.removedText && language === this.language && hunkId === this.hunkId;
  }

  private drawRestLater(
    block: HTMLElement,
    all: readonly string[],
    scroller: HTMLElement,
  ): IntersectionObserver {
    const waiting = new Map<Element, readonly string[]>();
    const drawNear = (entries: IntersectionObserverEntry[]) => {
      for (const { target } of entries.filter((entry) => entry.isIntersecting)) {
        // A piece can come near more than once. Its lines are taken from the map after the first
        // time, so later calls get none and add nothing.
        this.drawLines(target, waiting.get(target) ?? []);
        waiting.delete(target);
      }
    };
    const observer = new IntersectionObserver(drawNear, { root: scroller, rootMargin: "100% 0px" });
    // Of 250 lines, 100 are drawn already. Pieces begin at 100 and 200, with heights of 1950 and
    // 975 pixels.
    for (let from = linesInAPiece; from < all.length; from += linesInAPiece) {
      const lines = all.slice(from, from + linesInAPiece);
      const piece = block.appendChild(document.createElement("div"));
      piece.style.height = `${lines.length * lineHeightPx}px`;
      waiting.set(piece, lines);
      observer.observe(piece);
    }
    return observer;
  }

  private drawLines(parent: Element, lines: readonly string[]) {
    if (lines.length === 0) return;
    const newLine = () => parent.appendChild(element("cm-diff-removed-line"));
    if (!this.language) {
      for (const text of lines) newLine().append(text);
      return;
    }
    let line = newLine();
    // Parsed as one text, so that a token can span lines. The last callback runs at each line
    // break and moves `line` on, which `putText` then fills.
    const code = lines.join("\n");
    const putText = (text: string, classes: string) =>
      line.append(classes ? element(classes, "span", text) : text);
    highlightCode(code, this.language.parser.parse(code), editorHighlightStyle, putText, () => {
      line = newLine();
    });
  }
}

function element(className: string, tag = "div", textContent = ""): HTMLElement {
  return Object.assign(document.createElement(tag), { className, textContent });
}
