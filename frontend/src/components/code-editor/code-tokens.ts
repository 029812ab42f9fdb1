/*
 * Cuts source code into runs of text, with a short class name on those that the highlighter knows.
 * Joined in order, the runs give back exactly the code that came in.
 */
import type { Parser } from "@lezer/common";
import { highlightTree, tagHighlighter, tags } from "@lezer/highlight";
import type { CodeRun } from "./highlight-code.ts";

/**
 * The more specific tag wins, whatever the order here: the name of a called function gets `fn`,
 * not `var`.
 */
const tokenClasses = tagHighlighter([
  { class: "kw", tag: [tags.keyword, tags.operatorKeyword, tags.bool, tags.null, tags.self] },
  { class: "ctrl", tag: [tags.controlKeyword, tags.moduleKeyword] },
  { class: "str", tag: [tags.string, tags.attributeValue] },
  { class: "rx", tag: tags.regexp },
  { class: "num", tag: tags.number },
  { class: "cmt", tag: tags.comment },
  { class: "fn", tag: [tags.function(tags.variableName), tags.function(tags.propertyName)] },
  { class: "var", tag: tags.variableName },
  { class: "prop", tag: tags.propertyName },
  { class: "typ", tag: [tags.typeName, tags.className, tags.namespace] },
  { class: "op", tag: tags.operator },
  { class: "tag", tag: tags.tagName },
  { class: "attr", tag: tags.attributeName },
]);

export function tokenize(code: string, parser: Parser): CodeRun[] {
  const runs: CodeRun[] = [];
  let end = 0;
  highlightTree(parser.parse(code), tokenClasses, (from, to, cls) => {
    // Only styled ranges are reported. With `end` at 3 and a token from 4 to 7, the character
    // between becomes a run without a class.
    if (from > end) runs.push({ text: code.slice(end, from) });
    runs.push({ text: code.slice(from, to), cls });
    end = to;
  });
  // Keeps the text after the last token; empty code still gives one run, with empty text.
  if (end < code.length || !runs.length) runs.push({ text: code.slice(end) });
  return runs;
}
