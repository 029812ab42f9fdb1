import type { Language } from "@codemirror/language";
import { type EditorView, WidgetType } from "@codemirror/view";
import { highlightCode } from "@lezer/highlight";
import { editorHighlightStyle } from "./editor-appearance.ts";

const LINE_HEIGHT_PX = 19.5;
const GAP_PX = 8;
/** A block may have thousands of lines. They are drawn in pieces, each when it nears the view. */
const LINES_IN_A_PIECE = 100;

/** The lines that a change has removed, coloured like the code around them. */
export class RemovedBlockWidget extends WidgetType {
  private static readonly observers = new WeakMap<Element, IntersectionObserver>();

  private readonly lines: string[];

  constructor(
    private readonly removedText: string,
    private readonly language: Language | null,
    private readonly attributes: Record<string, string>,
  ) {
    super();
    this.lines = removedText.replace(/\n$/, "").split("\n");
  }

  override get estimatedHeight(): number {
    return this.lines.length * LINE_HEIGHT_PX + GAP_PX;
  }

  override eq(other: RemovedBlockWidget): boolean {
    return (
      other.removedText === this.removedText &&
      other.language === this.language &&
      JSON.stringify(other.attributes) === JSON.stringify(this.attributes)
    );
  }

  toDOM(view: EditorView): HTMLElement {
    const outer = element("cm-diff-removed-outer");
    for (const [name, value] of Object.entries(this.attributes)) outer.setAttribute(name, value);
    const gap = element("cm-diff-removed-gap");
    gap.style.height = `${GAP_PX}px`;
    const block = element("cm-diff-removed-block");
    outer.append(gap, block);
    this.drawLines(block, this.lines.slice(0, LINES_IN_A_PIECE));
    if (this.lines.length > LINES_IN_A_PIECE) {
      RemovedBlockWidget.observers.set(outer, this.drawRestLater(block, view.scrollDOM));
    }
    return outer;
  }

  override destroy(outer: HTMLElement) {
    RemovedBlockWidget.observers.get(outer)?.disconnect();
  }

  private drawRestLater(block: HTMLElement, scroller: HTMLElement): IntersectionObserver {
    const waiting = new Map<Element, string[]>();
    const drawNear = (entries: IntersectionObserverEntry[]) => {
      for (const { target } of entries.filter((entry) => entry.isIntersecting)) {
        this.drawLines(target, waiting.get(target) ?? []);
        waiting.delete(target);
      }
    };
    const observer = new IntersectionObserver(drawNear, { root: scroller, rootMargin: "100% 0px" });
    for (let from = LINES_IN_A_PIECE; from < this.lines.length; from += LINES_IN_A_PIECE) {
      const lines = this.lines.slice(from, from + LINES_IN_A_PIECE);
      const piece = block.appendChild(document.createElement("div"));
      piece.style.height = `${lines.length * LINE_HEIGHT_PX}px`;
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
