import type { Locator, ScrollSurface, Viewport } from "./scroll-surface.ts";
import { markText } from "./text-mark.ts";

/**
 * The elements of a virtual list: the box that scrolls, the list in it, and in that the sheet on which
 * the drawn rows stand one below the other. They are bound through refs.
 */
export class ListElements implements ScrollSurface {
  box: HTMLElement | null = null;
  readonly rows = new Map<string, HTMLElement>();
  private list: HTMLElement | null = null;
  private readonly sizes: ResizeObserver;

  constructor(onResize: () => void) {
    this.sizes = new ResizeObserver((entries) => {
      for (const { target, contentRect } of entries) {
        // A question on top keeps its last part, if it is too tall for that place.
        if (target instanceof HTMLElement && target.dataset.row === "user") {
          target.style.setProperty("--question-height", `${contentRect.height}px`);
        }
      }
      onResize();
    });
  }

  readonly bindList = (list: HTMLElement | null) => {
    this.list = list;
  };

  /** A ref for an element whose size counts. */
  readonly watch = (element: HTMLElement | null) => {
    if (!element) return () => {};
    this.sizes.observe(element, { box: "border-box" });
    return () => this.sizes.unobserve(element);
  };

  watchRow(key: string, element: HTMLElement) {
    const unwatch = this.watch(element);
    this.rows.set(key, element);
    return () => {
      unwatch();
      if (this.rows.get(key) === element) this.rows.delete(key);
    };
  }

  rowAround(node: Node): [key: string, row: HTMLElement] | undefined {
    return [...this.rows].find(([, row]) => row.contains(node));
  }

  /** How far below the top of the view an element is. */
  screenYOf(element: Element): number {
    return element.getBoundingClientRect().top - (this.box?.getBoundingClientRect().top ?? 0);
  }

  viewport(): Viewport | null {
    const { box, list } = this;
    // Asked first, since measuring would have the browser lay out what is hidden.
    if (!list || !box?.checkVisibility() || box.clientHeight === 0) return null;
    const { scrollTop, clientHeight: height, clientWidth: width } = box;
    return { scrollTop, height, width, above: list.offsetTop };
  }

  *rowHeights(): Iterable<[string, number]> {
    for (const [key, row] of this.rows) yield [key, row.getBoundingClientRect().height];
  }

  markText(key: string, inset: number): Locator | null {
    const row = this.rows.get(key);
    return row ? markText(row, inset) : null;
  }

  layOut(listHeight: number, firstRowTop: number) {
    if (!this.list) return;
    this.list.style.height = `${listHeight}px`;
    (this.list.firstElementChild as HTMLElement).style.top = `${firstRowTop}px`;
  }

  scrollTo(top: number): number {
    if (!this.box) return 0;
    this.box.scrollTop = top;
    return this.box.scrollTop;
  }
}
