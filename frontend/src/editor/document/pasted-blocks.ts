/** What stands in lines of its own. */
export const blocks =
  "address, article, blockquote, center, dd, div, dl, dt, figcaption, figure, footer, h1, h2, h3, h4, h5, h6, header, hr, li, ol, p, pre, section, table, ul";

/** In the document of `place`, which nobody sees: in that of the page, a picture would be loaded and tell who reads it. */
export function elementOf(
  place: Element,
  name: string,
  content: readonly (Node | string)[] = [],
): HTMLElement {
  const element = place.ownerDocument.createElement(name);
  element.append(...content);
  return element;
}

/** Headings and the head of a table are bold by themselves. */
export function leaveBoldOut(element: HTMLElement) {
  for (const words of element.querySelectorAll<HTMLElement>("b, strong, [style]")) {
    if (/^(b|strong)$/.test(words.localName)) words.replaceWith(...words.childNodes);
    else words.style.fontWeight = "";
  }
  element.style.setProperty("font-weight", "400", "important");
}

/** Pieces of text, pictures and ends of lines, in their order. */
export function wordsIn(element: Element): ChildNode[] {
  return [...element.childNodes].flatMap((node) => {
    if (node instanceof Text) return node.data.trim() ? node : [];
    if (!(node instanceof Element)) return [];
    return /^(br|img)$/.test(node.localName) ? node : wordsIn(node);
  });
}
