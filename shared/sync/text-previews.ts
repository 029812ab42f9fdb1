import { withoutLinkTargets } from "../url/markdown-links.ts";

const previewLength = 200;
const titleWords = 6;
const titleLength = 60;
/** What a cut leaves of an emoji at the end of a text. */
export const halfCharacter = /[\ud800-\udbff]$/;

/** The beginning of a text, on one line. */
export function previewOf(text: string): string {
  const start = withoutLinkTargets(text).slice(0, previewLength).replace(halfCharacter, "");
  // SQLite would end a text at its first NUL.
  return start.replaceAll("\0", "").replace(/\s+/g, " ").trim();
}

/** What a conversation is called by its first message, until somebody names it. */
export function titleOf(text: string): string {
  const words = previewOf(text).split(" ").slice(0, titleWords).join(" ");
  return [...words].slice(0, titleLength).join("");
}
