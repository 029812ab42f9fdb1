import type { findSuggestionMatch } from "@tiptap/suggestion";

/**
 * Chinese and Japanese have no blank before a name, and a wide form of the sign. In the middle of an address it begins
 * none, nor before a blank: "12 pcs @ 4".
 */
const beginning = /(?<![\p{Script=Latin}\p{N}._%+\-/])[@＠](?!\s)/gu;

/** The mention that is being typed at a place. */
export const findTypedMention: typeof findSuggestionMatch = ({
  $position: { nodeBefore, pos },
}) => {
  const words = nodeBefore?.text ?? "";
  const start = [...words.matchAll(beginning)].at(-1)?.index;
  if (start === undefined) return null;
  const text = words.slice(start);
  return { range: { from: pos - text.length, to: pos }, query: text.slice(1), text };
};
