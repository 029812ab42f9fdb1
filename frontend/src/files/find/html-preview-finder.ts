import type { FindBarStore, FindDriver } from "#shared/runtime/find/find-bar-store.ts";
import { TextSearch } from "./text-search.ts";

const MATCHES = "tovane-find-match";
const ACTIVE_MATCH = "tovane-find-match-active";

/** Searches the text that an element shows, for the find bar of its tab. */
export class HtmlPreviewFinder implements FindDriver {
  private ranges: Range[] = [];
  private active = -1;
  private query = "";

  constructor(
    private readonly root: Element,
    private readonly tab: { readonly find: FindBarStore },
  ) {
    installFindHighlightStyle();
  }

  setQuery(text: string) {
    this.search(text);
    this.publish();
    this.reveal();
  }

  next() {
    this.step(1);
  }

  prev() {
    this.step(-1);
  }

  stop() {
    this.setQuery("");
  }

  private search(query: string) {
    this.query = query;
    this.ranges = findTextRanges(this.root, query);
    this.active = this.ranges.length > 0 ? 0 : -1;
  }

  /** Behind the last match follows the first. */
  private step(by: number) {
    const { length } = this.ranges;
    if (length === 0) this.search(this.query);
    else this.active = (this.active + by + length) % length;
    this.publish();
    this.reveal();
  }

  private publish() {
    const active = this.ranges[this.active];
    paint(
      MATCHES,
      this.ranges.filter((range) => range !== active),
    );
    paint(ACTIVE_MATCH, active ? [active] : []);
    this.tab.find.applyResult(this.active + 1, this.ranges.length, true);
  }

  private reveal() {
    const element = this.ranges[this.active]?.startContainer.parentElement;
    element?.scrollIntoView({ block: "center", behavior: "smooth" });
  }
}

/** No match spans two text nodes, such as plain and bold letters of a word. */
export function findTextRanges(root: Element, query: string): Range[] {
  const search = new TextSearch(query);
  if (!query) return [];
  return visibleTextNodes(root).flatMap((node) =>
    search.search(node.data).map((start) => {
      const range = document.createRange();
      range.setStart(node, start);
      range.setEnd(node, start + query.length);
      return range;
    }),
  );
}

function visibleTextNodes(root: Element): Text[] {
  const nodes: Text[] = [];
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  while (walker.nextNode()) {
    const node = walker.currentNode as Text;
    if (node.parentElement?.checkVisibility({ visibilityProperty: true })) nodes.push(node);
  }
  return nodes;
}

function paint(name: string, ranges: readonly Range[]) {
  if (ranges.length > 0) CSS.highlights?.set(name, new Highlight(...ranges));
  else CSS.highlights?.delete(name);
}

function installFindHighlightStyle() {
  if (document.head.querySelector("[data-tovane-find-style]")) return;
  const style = document.createElement("style");
  style.dataset.tovaneFindStyle = "true";
  style.textContent = `
    ::highlight(${MATCHES}) { background-color: #00ffff8a; }
    ::highlight(${ACTIVE_MATCH}) { background-color: #ff00ff8a; }
  `;
  document.head.append(style);
}
