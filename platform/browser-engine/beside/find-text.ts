interface FindWorld {
  matches?: StaticRange[];
  style?: CSSStyleSheet;
}

export interface MarkedText {
  total: number;
  /** The first one that the user has not scrolled past; -1 without any. */
  first: number;
}

/** Marks what a pattern fits wherever the document shows it; an empty one takes the marks away. */
export function markText(pattern: string): MarkedText {
  const world = globalThis as FindWorld;
  // Others would have to follow each change of the page, thousands of them.
  const matches: StaticRange[] = [];
  world.matches = matches;
  CSS.highlights.delete("program-found");
  CSS.highlights.delete("program-found-now");
  if (!pattern || !document.body) return { total: 0, first: -1 };

  // Text of one paragraph counts as one, however many elements it is made of.
  const paragraphs: Text[][] = [];
  let lastBlock: Element | null = null;
  const blocks = new Map<Element, Element | null>();
  /** Around what a web component draws lies the component. */
  const parentOf = (node: Node): Element | undefined =>
    node.parentElement ?? (node.getRootNode() as Partial<ShadowRoot>).host;
  const blockOf = (element: Element): Element | null => {
    let block = blocks.get(element);
    if (block === undefined) {
      const { display } = getComputedStyle(element);
      const parent = /^(inline|contents)$/.test(display) && parentOf(element);
      block = parent ? blockOf(parent) : element;
      // One without a box of its own counts as hidden there.
      const isShown =
        display === "contents" || element.checkVisibility({ visibilityProperty: true });
      if (!isShown) block = null;
      blocks.set(element, block);
    }
    return block;
  };
  const collect = (node: Node) => {
    if (!(node instanceof Text)) {
      const placed = node instanceof HTMLSlotElement ? node.assignedNodes() : [];
      const shown = (node as Element).shadowRoot ?? node;
      for (const child of placed.length > 0 ? placed : shown.childNodes) collect(child);
      return;
    }
    const parent = parentOf(node);
    const block = parent && blockOf(parent);
    if (!block) return;
    if (block === lastBlock) paragraphs.at(-1)?.push(node);
    else paragraphs.push([node]);
    lastBlock = block;
  };
  collect(document.body);

  const wanted = new RegExp(pattern, "gu");
  for (const texts of paragraphs) {
    const whole = texts.map(({ data }) => data).join("");
    let at = 0;
    let passed = 0;
    /** Matches follow each other, so each search goes on where the last one has ended. */
    const locate = (offset: number, isEnd: boolean) => {
      for (; at < texts.length - 1; at++) {
        const { length } = texts[at] as Text;
        if (offset < passed + length || (isEnd && offset === passed + length)) break;
        passed += length;
      }
      return [texts[at] as Text, offset - passed] as const;
    };
    for (const { index, 0: found } of whole.matchAll(wanted)) {
      const [startContainer, startOffset] = locate(index, false);
      const [endContainer, endOffset] = locate(index + found.length, true);
      const place = { startContainer, startOffset, endContainer, endOffset };
      matches.push(new StaticRange(place));
    }
  }
  CSS.highlights.set("program-found", new Highlight(...matches));
  if (!world.style) {
    world.style = new CSSStyleSheet();
    world.style.replaceSync(`
      ::highlight(program-found) { color: #000; background: #ffe37a }
      ::highlight(program-found-now) { color: #000; background: #ff9b3d }`);
  }
  // Web components inherit it. The page may have put other styles in its place.
  const styles = document.adoptedStyleSheets;
  if (!styles.includes(world.style)) styles.push(world.style);
  const isAhead = ({ startContainer }: StaticRange) =>
    Number(parentOf(startContainer)?.getBoundingClientRect().bottom) > 0;
  const first = matches.findIndex(isAhead);
  return { total: matches.length, first };
}

/** Leads to one of the marked places; null takes the mark from the last one. */
export function showMatch(index: number | null) {
  CSS.highlights.delete("program-found-now");
  const match = index === null ? null : (globalThis as FindWorld).matches?.[index];
  if (!match) return;
  const highlight = new Highlight(match);
  highlight.priority = 1;
  CSS.highlights.set("program-found-now", highlight);

  const text = match.startContainer as Text;
  const parent = text.parentElement ?? (text.getRootNode() as Partial<ShadowRoot>).host;
  const range = new Range();
  // The page may have changed its text meanwhile.
  range.setStart(text, Math.min(match.startOffset, text.length));
  range.setEnd(text, Math.min(match.startOffset + 1, text.length));
  const isInView = () => {
    const { top, bottom, left, right } = range.getBoundingClientRect();
    return top >= 0 && left >= 0 && bottom <= innerHeight && right <= innerWidth;
  };
  if (!isInView() || window.top !== window) parent?.scrollIntoView({ block: "center" });
  // The element may be longer than the window.
  if (!isInView()) scrollBy(0, range.getBoundingClientRect().top - innerHeight / 2);
}
