export type LineEnd = "\n" | "\r\n";

/** The line end that most lines of a text have. */
export function lineEndOf(text: string): LineEnd {
  let lead = 0;
  for (let at = text.indexOf("\n"); at >= 0; at = text.indexOf("\n", at + 1)) {
    lead += text[at - 1] === "\r" ? 1 : -1;
  }
  return lead > 0 ? "\r\n" : "\n";
}

/** The text as an editor holds it. */
export function withLineFeeds(text: string): string {
  return text.replace(/\r\n?/g, "\n");
}
