/** A link as `mentionMarkdownLink` writes it: the escaped label, then the target. */
const markdownLink = /\[([^\\[\]]*(?:\\.[^\\[\]]*)*)\]\(([^\s)]+)\)/g;

/** Without one, an address right behind a word is none: "list[index](value)", "F[q](t)". */
const hasScheme = /^[a-z][\w+.-]*:/i;

/** Every link in the text of a message, be it a mention or not. */
export function findMarkdownLinks(text: string) {
  return Array.from(
    text.matchAll(markdownLink),
    ({ 0: link, 1: label = "", 2: url = "", index }) => ({
      label: label.replace(/\\([\\[\]])/g, "$1"),
      url,
      start: index,
      end: index + link.length,
    }),
  ).filter(({ start, url }) => hasScheme.test(url) || !/[\w\])]/.test(text.charAt(start - 1)));
}

/** The text of a message as people read it, where a link is only its label. */
export function withoutLinkTargets(text: string): string {
  return findMarkdownLinks(text).reduceRight(
    (words, { label, start, end }) => words.slice(0, start) + label + words.slice(end),
    text,
  );
}
