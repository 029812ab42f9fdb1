interface FindWorld {
  matches?: Range[];
  style?: CSSStyleSheet;
}

export interface MarkedText {
  total: number;
  /** The first one that the user has not scrolled past; -1 without any. */
  first: number;
}

/** Marks the text wherever the document shows it. */
export function markText(query: string): MarkedText {
  const world = globalThis as FindWorld;
  const matches: Range[] = [];
  world.matches = matches;
  CSS.highlights.delete("program-found");
  CSS.highlights.delete("program-found-now");
  if (!query.trim() || !document.body) return { total: 0, first: -1 };

  // Text of one paragraph counts as one, however many elements it is made of.
  const paragraphs: Text[][] = [];
  let lastBlock: Element | null = null;
  const blocks = new Map<Element, Element | null>();
  const blockOf = (element: Element): Element | null => {
    let block = blocks.get(element);
    if (block === undefined) {
      const { display } = getComputedStyle(element);
      const isInline = /^(inline|contents)$/.test(display) && element.parentElement;
      block = isInline ? blockOf(element.parentElement) : element;
      if (!element.checkVisibility({ visibilityProperty: true })) block = null;
      blocks.set(element, block);
    }
    return block;
  };
  const walker = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  while (walker.nextNode()) {
    const text = walker.currentNode as Text;
    const block = text.parentElement && blockOf(text.parentElement);
    if (!block) continue;
    if (block === lastBlock) paragraphs.at(-1)?.push(text);
    else paragraphs.push([text]);
    lastBlock = block;
  }

  const words = query.trim().split(/\s+/);
  const escaped = words.map((word) => word.replace(/[\\^$.*+?()[\]{}|/]/g, "\\$&"));
  const pattern = new RegExp(escaped.join("\\s+"), "giu");
  for (const texts of paragraphs) {
    const whole = texts.map(({ data }) => data).join("");
    for (const { index, 0: found } of whole.matchAll(pattern)) {
      const range = new Range();
      let start = 0;
      for (const text of texts) {
        const end = start + text.length;
        if (index >= start && index < end) range.setStart(text, index - start);
        if (index + found.length > start && index + found.length <= end) {
          range.setEnd(text, index + found.length - start);
          break;
        }
        start = end;
      }
      matches.push(range);
    }
  }
  CSS.highlights.set("program-found", new Highlight(...matches));
  if (!world.style) {
    world.style = new CSSStyleSheet();
    world.style.replaceSync(`
      ::highlight(program-found) { color: #000; background: #ffe37a }
      ::highlight(program-found-now) { color: #000; background: #ff9b3d }`);
    document.adoptedStyleSheets.push(world.style);
  }
  const first = matches.findIndex((match) => match.getBoundingClientRect().bottom > 0);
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
  const { top, bottom, left, right } = match.getBoundingClientRect();
  const isInView = top >= 0 && left >= 0 && bottom <= innerHeight && right <= innerWidth;
  const element = match.startContainer.parentElement;
  if (!isInView || window.top !== window) element?.scrollIntoView({ block: "center" });
}
