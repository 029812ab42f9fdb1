/**
 * Reads a page as it is seen. Like the `PageKit` that it belongs to it runs in a document from its own text, so it uses
 * nothing of this file.
 */
export function createTextReader(findAll: (selector: string) => Element[]) {
  /** What stands in a site's own element may have no further one around it. */
  const holderOf = (node: Node): Element | null =>
    node.parentElement ?? (node.parentNode as ShadowRoot | null)?.host ?? null;

  /** What shows in an element: what it has inside, and in a slot of that what it was given. */
  const seenIn = (parent: Element): ArrayLike<Node> => {
    const slotted = parent instanceof HTMLSlotElement ? parent.assignedNodes() : [];
    return slotted.length > 0 ? slotted : (parent.shadowRoot ?? parent).childNodes;
  };

  /** What stands between two pieces of text for the eye alone: else 10⁵ would be 105, and $24⁹⁸ a hundred times as much. */
  const jointOf = (before: Text, after: Text): string => {
    const [one, other] = [holderOf(before), holderOf(after)];
    if (!one || !other || !/\d$/.test(before.data) || !/^\d/.test(after.data)) return "";
    const moved = other.closest("sub, sup");
    if (moved && !moved.contains(one)) return moved.matches("sub") ? "_" : "^";
    const left = one.closest("sub, sup");
    if (left && !left.contains(other)) return " ";
    const sizeOf = (element: Element) => Number.parseFloat(getComputedStyle(element).fontSize);
    return sizeOf(other) < sizeOf(one) ? "^" : "";
  };

  const isSeen = ({ data, parentElement }: Text): boolean =>
    Boolean(data && parentElement?.checkVisibility({ visibilityProperty: true }));

  /** By the elements that hold them. They are looked for once, since a search reads a long page many times over. */
  const jointsIn = (root: Node) => {
    const joints = new Map<Element, { after: Text; joint: string }[]>();
    const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
    let before: Text | null = null;
    while (walker.nextNode()) {
      const after = walker.currentNode as Text;
      if (!isSeen(after)) continue;
      const joint = before && jointOf(before, after);
      for (let each = joint ? after.parentElement : null; each; each = each.parentElement) {
        if (!before || !joint || !each.contains(before)) continue;
        joints.set(each, joints.get(each) ?? []);
        joints.get(each)?.push({ after, joint });
      }
      before = after;
    }
    return joints;
  };
  const knownJoints = new Map<Node, ReturnType<typeof jointsIn>>();

  /**
   * Writes these joints into the text of an element. Their places are found by the words before them, and what isn't found
   * stays as it is. To change the page for it would be noticed by its scripts.
   */
  const withJoints = (element: Element, text: string): string => {
    if (!element.firstElementChild) return text;
    const root = element.getRootNode();
    const joints = knownJoints.get(root) ?? jointsIn(root);
    knownJoints.set(root, joints);
    const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
    let done = "";
    let rest = text;
    let start: Text | null = null;
    for (const { after, joint } of joints.get(element) ?? []) {
      let words = "";
      walker.currentNode = after;
      while (words.length < 30 && walker.currentNode !== start && walker.previousNode()) {
        const node = walker.currentNode as Text;
        if (isSeen(node)) words = (node.data.replace(/\s/g, "") + words).slice(-30);
      }
      const letters = Array.from(words, (letter) => letter.replace(/[\\^$.*+?()[\]{}|]/, "\\$&"));
      const found = new RegExp(letters.join("\\s*"), "i").exec(rest);
      if (!found) continue;
      const at = found.index + found[0].length;
      done += rest.slice(0, at);
      rest = rest.slice(at);
      if (/^\d/.test(rest)) done += joint;
      start = after;
    }
    return done + rest;
  };

  /** Around what sites' own elements have inside, which `innerText` passes over. */
  const findDeep = () => {
    const deep = new Set<Node>();
    for (const element of findAll("*")) {
      if (!element.shadowRoot && !(element instanceof HTMLSlotElement)) continue;
      let node: Node | null = element;
      for (; node && !deep.has(node); node = node.parentNode ?? (node as ShadowRoot).host)
        deep.add(node);
    }
    return deep;
  };
  let deep: ReturnType<typeof findDeep> | undefined;
  const knownTexts = new Map<Element, string>();

  /** Of an element that `innerText` doesn't read, by the same rules. */
  const textAround = (root: Element): string => {
    const pieces: string[] = [];
    let end = "";
    let last: Text | null = null;
    const add = (piece: string) => {
      if (piece) pieces.push(piece);
      end = piece || end;
    };
    const addInLine = (piece: string, first: Text | null, final: Text | null) => {
      if (last && first && /\d$/.test(end) && /^\d/.test(piece)) add(jointOf(last, first));
      add(piece);
      last = final ?? last;
    };
    const addText = (text: Text, holder: Element) => {
      const { visibility, whiteSpaceCollapse } = getComputedStyle(holder);
      if (visibility !== "visible") return;
      const isKept = whiteSpaceCollapse !== "collapse";
      const line = text.data.replace(/\s+/g, " ").replace(/^ /, /(^|\s)$/.test(end) ? "" : " ");
      addInLine(isKept ? text.data : line, text, text);
    };
    const read = (node: Node, holder: Element) => {
      if (node instanceof Text) return addText(node, holder);
      if (!(node instanceof Element)) return;
      const { display } = getComputedStyle(node);
      if (display !== "contents" && !node.checkVisibility()) return;
      if (node.tagName === "BR") return add("\n");
      if (display === "table-cell") return add(`${shownText(node).trimEnd()}\t`);
      const isHtml = node instanceof HTMLElement;
      const isInLine = !isHtml || /^(inline|contents|ruby|table-.*group)/.test(display);
      if (!isInLine || node instanceof HTMLSelectElement) {
        const lineEnd = node.tagName === "P" ? "\n\n" : "\n";
        const endLine = () => end && !end.endsWith(lineEnd) && add(lineEnd);
        endLine();
        add(shownText(node));
        endLine();
      } else if (!isHtml || deep?.has(node)) {
        for (const inner of Array.from(seenIn(node))) read(inner, node);
      } else {
        const walker = document.createTreeWalker(node, NodeFilter.SHOW_TEXT);
        const first = walker.firstChild() as Text | null;
        walker.currentNode = node;
        addInLine(shownText(node), first, walker.lastChild() as Text | null);
      }
    };
    for (const inner of Array.from(seenIn(root))) read(inner, root);
    return pieces.join("");
  };

  /** With a break wherever one is seen: else "3" above "87 m²" would be 387 m². */
  const shownText = (element: Element): string => {
    deep ??= findDeep();
    const text =
      knownTexts.get(element) ??
      (deep.has(element) || !(element instanceof HTMLElement)
        ? textAround(element)
        : // biome-ignore lint/performance/useDomNodeTextContent: it has no breaks
          withJoints(element, element.innerText));
    knownTexts.set(element, text);
    return text;
  };

  /** Of something hidden, all that stands there. */
  const readIn = (element: Element): string =>
    shownText(element) || withJoints(element, element.textContent ?? "");

  return { holderOf, jointOf, readIn, seenIn, shownText, withJoints };
}
