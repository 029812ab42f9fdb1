/*
 * Finds text in a rendered preview and marks it with CSS highlights instead of wrapping it in
 * elements. The visible text nodes are joined into one string, that string is searched, and each
 * hit is turned back into a DOM range. The ranges and the index of the active one are kept between
 * calls. A new query replaces them, stepping moves the index, and either way the result is
 * painted, reported to the find bar and scrolled to.
 */
import type { FindBarStore, FindDriver } from "#shared/runtime/workspace/find/find-bar-store.ts";
import { TextSearch } from "./text-search.ts";

const matches = "tovane-find-match";
const activeMatch = "tovane-find-match-active";

/** Searches the text that an element shows, for the find bar of its tab. */
export class HtmlPreviewFinder implements FindDriver {
  private ranges: Range[] = [];
  /**
   * Index into `ranges`, or -1 without a match. The find bar counts from 1, so adding one gives it
   * 0 for "none".
   */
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

  /** Begins where one reads, and goes on there while the query grows. */
  private search(query: string) {
    // Must be read before `ranges` is replaced. It serves as the starting point only while its
    // node is still inside the root, which may have been drawn anew.
    const last = this.ranges[this.active];
    const isThere = last && this.root.contains(last.startContainer);
    const top = visibleTopOf(this.root);
    this.query = query;
    this.ranges = findTextRanges(this.root, query);
    // Takes the first match at or after the old one, or, without an old one, the first that
    // reaches below the visible top. If there is none, -1 becomes 0 below and the search begins at
    // the first match.
    const next = this.ranges.findIndex((range) =>
      isThere
        ? range.compareBoundaryPoints(Range.START_TO_START, last) >= 0
        : range.getBoundingClientRect().bottom > top,
    );
    this.active = this.ranges.length > 0 ? Math.max(0, next) : -1;
  }

  /** Behind the last match follows the first. */
  private step(by: number) {
    const { length } = this.ranges;
    // Without matches the text is searched again, since it may have changed; that search picks the
    // active match itself. Adding `length` otherwise keeps the index from going negative: from 0
    // back by one of 3 gives (0 - 1 + 3) % 3 = 2.
    if (length === 0) this.search(this.query);
    else this.active = (this.active + by + length) % length;
    this.publish();
    this.reveal();
  }

  private publish() {
    const active = this.ranges[this.active];
    paint(
      matches,
      this.ranges.filter((range) => range !== active),
    );
    paint(activeMatch, active ? [active] : []);
    this.tab.find.applyResult(this.active + 1, this.ranges.length, true);
  }

  private reveal() {
    // The range starts in a text node, which cannot be scrolled to, so its parent element is.
    const element = this.ranges[this.active]?.startContainer.parentElement;
    element?.scrollIntoView({ block: "center", behavior: "smooth" });
  }
}

/** What reads as one text is found as one, whichever of its words are bold or a link. */
export function findTextRanges(root: Element, query: string): Range[] {
  if (!query) return [];
  const { text, pieces } = readVisibleText(root);
  // Moves only forward, so all lookups together pass through the pieces once. This holds because
  // matches come in order and do not overlap: each start and last character lies behind the one
  // before.
  let next = 0;
  /** For ascending places only. */
  const pieceAt = (place: number) => {
    while ((pieces[next + 1]?.start ?? Number.POSITIVE_INFINITY) <= place) next++;
    return pieces[next] as TextPiece;
  };
  const search = new TextSearch(query);
  return search.search(text).map((start) => {
    const end = search.endOf(text, start);
    const range = document.createRange();
    const first = pieceAt(start);
    range.setStart(first.node, start - first.start);
    // Looks up the last character, not the place after it, so a match ending with its piece does
    // not reach into the next. For "ma" at 0 and "rks" at 2, "marks" ends at 5, which is offset 3
    // in the second node.
    const last = pieceAt(end - 1);
    range.setEnd(last.node, end - last.start);
    return range;
  });
}

interface TextPiece {
  node: Text;
  /** In the whole text. */
  start: number;
}

/** With a line break wherever a block, a line or a picture parts the words. */
function readVisibleText(root: Element): { text: string; pieces: TextPiece[] } {
  const pieces: TextPiece[] = [];
  // Remembers the block of each parent, which saves reading computed styles again for its other
  // text nodes.
  const blocks = new Map<Element | null, Element | null>();
  let text = "";
  let block: Element | null = null;
  let isParted = false;
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT);
  while (walker.nextNode()) {
    const { currentNode: node } = walker;
    if (!(node instanceof Text)) {
      isParted ||= node.nodeName === "BR" || node.nodeName === "IMG";
      continue;
    }
    const parent = node.parentElement;
    if (!parent?.checkVisibility({ visibilityProperty: true })) continue;
    const own = blocks.get(parent) ?? blockAround(parent);
    blocks.set(parent, own);
    // The first text gets a break too, as no block precedes it. Two paragraphs "one" and "two"
    // give "\none\ntwo", with pieces at 1 and 5. The start is therefore taken after the break and
    // before the text is added.
    if (isParted || own !== block) text += "\n";
    isParted = false;
    block = own;
    pieces.push({ node, start: text.length });
    text += node.data;
  }
  return { text, pieces };
}

/** What lies above it is scrolled past. */
function visibleTopOf(root: Element): number {
  // Goes up from the root to the nearest element that scrolls; without one, the top edge of the
  // window counts.
  for (let box: Element | null = root; box; box = box.parentElement) {
    if (/auto|scroll/.test(getComputedStyle(box).overflowY)) return box.getBoundingClientRect().top;
  }
  return 0;
}

function blockAround(element: Element): Element {
  let block = element;
  // The test looks at the beginning only, so "inline-block" and "inline-flex" also count as part
  // of the line around them.
  while (block.parentElement && /^(inline|contents)/.test(getComputedStyle(block).display)) {
    block = block.parentElement;
  }
  return block;
}

function paint(name: string, ranges: readonly Range[]) {
  // Where the browser has no highlights, `?.` also skips the arguments, so `new Highlight` is not
  // reached.
  if (ranges.length > 0) CSS.highlights?.set(name, new Highlight(...ranges));
  else CSS.highlights?.delete(name);
}

function installFindHighlightStyle() {
  // One style element serves all finders of the page; the data attribute tells that it is there.
  if (document.head.querySelector("[data-tovane-find-style]")) return;
  const style = document.createElement("style");
  style.dataset.tovaneFindStyle = "true";
  style.textContent = `
    ::highlight(${matches}) { background-color: #00ffff8a; }
    ::highlight(${activeMatch}) { background-color: #ff00ff8a; }
  `;
  document.head.append(style);
}
