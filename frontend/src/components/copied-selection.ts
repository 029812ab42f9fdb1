import { textFields } from "#shared/runtime/ground/page/text-fields.ts";

/** What other programs understand, too. */
const keptAttributes = ["alt", "dir", "href", "src", "start", "type", "value"];

/**
 * Copies the selected elements without our colours and fonts. Chromium writes these into each of them, and white letters
 * can't be read in a mail. For listeners of the document: editors and terminals have written copies of their own by then.
 */
export function copySelection(event: ClipboardEvent) {
  const { clipboardData, defaultPrevented, target } = event;
  const selection = getSelection();
  const isInField = target instanceof Element && target.matches(textFields);
  // Firefox parts a selection around what can't be selected.
  if (defaultPrevented || isInField || selection?.rangeCount !== 1) return;
  const markup = markupOf(selection.getRangeAt(0).cloneRange());
  if (!markup) return;
  clipboardData?.setData("text/html", markup);
  clipboardData?.setData("text/plain", selection.toString().replaceAll("\u00a0", " "));
  event.preventDefault();
}

function markupOf(range: Range): string {
  const shown = shownIn(range);
  const [first] = shown;
  const last = [...shown].at(-1);
  if (!first || !last) return "";
  // A triple press selects up to the start of the next block.
  if (first !== range.startContainer) range.setStartBefore(first);
  if (last !== range.endContainer) range.setEndAfter(last);
  const isInRow = elementAt(range).closest("tr") !== null;
  // Its images would be loaded in that of the page.
  const page = document.implementation.createHTMLDocument();

  const copyOf = (node: Node): (Node | string)[] => {
    if (node instanceof Text) return shown.has(node) ? linesOf(node) : [];
    // The box of a task stands before its words, with which a selection begins.
    const isBox = node instanceof HTMLInputElement && node.parentElement?.localName === "li";
    if (!(node instanceof HTMLElement)) return [];
    const isPlace = node.matches("td, th");
    // Of several rows each has all its cells, or the words of the first one would get below other headings.
    const goesAlong = isBox || (isPlace && !isInRow) || range.intersectsNode(node);
    if (!goesAlong) return [];
    const content = [...node.childNodes].flatMap(copyOf);
    // The hits of "Find" are yellow in other programs.
    if (node.matches("span, mark")) return content;
    if (content.length === 0 && !isBox && !isPlace && !shown.has(node)) return [];
    const copy = page.importNode(node);
    for (const name of copy.getAttributeNames()) {
      if (!keptAttributes.includes(name)) copy.removeAttribute(name);
    }
    if (isBox) copy.toggleAttribute("checked", node.checked);
    if (node.style.textAlign) copy.style.textAlign = node.style.textAlign;
    copy.append(...content);
    return [copy];
  };

  const linesOf = (text: Text): (Node | string)[] => {
    const words = selectedPart(text, range);
    const { parentElement: element } = text;
    const hasOwnLines = element && getComputedStyle(element).whiteSpace.startsWith("pre");
    if (!hasOwnLines || element.closest("pre")) return [words];
    const lines = words.split("\n").flatMap((line, index) => {
      return index > 0 ? [page.createElement("br"), line] : line;
    });
    // Else columns would be lost, which tabs or several blanks part.
    const typed = page.createElement("span");
    typed.style.whiteSpace = "pre-wrap";
    typed.append(...lines);
    return [typed];
  };

  // A table goes along with its cells, and a link with its word, but a word without the cell or item that it is from.
  const around = elementAt(range).closest("div, p, li, td, th") ?? document.body;
  page.body.append(...[...around.childNodes].flatMap(copyOf));
  return page.body.innerHTML;
}

/** The selected words, pictures and lines, without those that can't be selected. */
function shownIn(range: Range): Set<Node> {
  const found = new Set<Node>();
  const kinds = NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT;
  const nodes = document.createTreeWalker(elementAt(range), kinds, (node) =>
    range.intersectsNode(node) ? NodeFilter.FILTER_ACCEPT : NodeFilter.FILTER_REJECT,
  );
  while (nodes.nextNode()) {
    const { currentNode: node } = nodes;
    const element = node instanceof Element ? node : node.parentElement;
    const isShown =
      node instanceof Text ? selectedPart(node, range) : element?.matches("br, hr, img");
    if (isShown && canBeSelected(element)) found.add(node);
  }
  return found;
}

const elementAt = ({ commonAncestorContainer: node }: Range) =>
  node instanceof Element ? node : (node.parentElement ?? document.body);

function selectedPart(text: Text, { startContainer, startOffset, endContainer, endOffset }: Range) {
  const start = text === startContainer ? startOffset : 0;
  return text.data.slice(start, text === endContainer ? endOffset : undefined);
}

const canBeSelected = (element: Element | null) =>
  element?.checkVisibility({ visibilityProperty: true }) === true &&
  !element.closest("button") &&
  getComputedStyle(element).webkitUserSelect !== "none";
