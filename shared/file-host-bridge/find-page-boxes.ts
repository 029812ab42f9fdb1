/**
 * The elements that a document is printed as, a page each: those after which a page ends. The last one
 * often takes that back for itself, so what a style sheet says of all of them counts too.
 */
export function findPageBoxes(): HTMLElement[] {
  const isPageBreak = (value: string) => ["page", "always", "left", "right"].includes(value);
  const endsPage = (style: CSSStyleDeclaration) =>
    isPageBreak(style.breakAfter || style.pageBreakAfter);
  const isForPrintOnly = ({ mediaText }: MediaList) =>
    /print/i.test(mediaText) && !/screen/i.test(mediaText);

  const named = new Set<Element>();
  const readRules = (rules: CSSRuleList) => {
    for (const rule of rules) {
      if (rule instanceof CSSMediaRule) {
        if (!isForPrintOnly(rule.media)) readRules(rule.cssRules);
      } else if (rule instanceof CSSStyleRule && endsPage(rule.style)) {
        for (const element of document.querySelectorAll(rule.selectorText)) named.add(element);
      }
    }
  };
  for (const sheet of document.styleSheets) {
    try {
      if (!isForPrintOnly(sheet.media)) readRules(sheet.cssRules);
    } catch {
      // Sheets of other origins can't be read.
    }
  }

  const boxes: HTMLElement[] = [];
  const walk = (parent: Element) => {
    for (let child = parent.firstElementChild; child; child = child.nextElementSibling) {
      // A drawing can have thousands of elements, and none of them is laid out in pages.
      if (!(child instanceof HTMLElement)) continue;
      if (named.has(child) || endsPage(getComputedStyle(child))) boxes.push(child);
      else walk(child);
    }
  };
  walk(document.body);
  return boxes;
}
