/*
 * Runs each prompt through fenceTagBlocks and the markdown parser, then compares only the code
 * blocks that result. The cases therefore hold what is drawn as code, not how many backticks the
 * fence has.
 */
import { expect, test } from "vitest";
import { parseMarkdown } from "#shared/sync/markdown/parse-markdown.ts";
import { fenceTagBlocks } from "./fence-tag-blocks.ts";

/** What is drawn as code, with its language. */
function codeIn(prompt: string) {
  const { blocks } = parseMarkdown(fenceTagBlocks(prompt));
  return blocks.flatMap((block) =>
    block.type === "code-block" ? [`${block.language}: ${block.text.trimEnd()}`] : [],
  );
}

// The first block ends at the first closing tag, so the outer closing tag stays out of the code.
// In the second, "# After" would show up in the code if the inner fence ended the block.
test.each<[string, string, string[]]>([
  [
    "a block of tags, up to the next closing one",
    'You help.\n<rules kind="all">\n<rule>\nBe kind.\n</rule>\n</rules>\nBye.',
    ['xml: <rules kind="all">\n<rule>\nBe kind.\n</rule>'],
  ],
  [
    "a block with code of its own",
    "<example>\n```ts\nrun();\n```\n</example>\n# After",
    ["xml: <example>\n```ts\nrun();\n```\n</example>"],
  ],
  [
    "tags within code that is there already",
    "```html\n<div>\n</div>\n```\nText",
    ["html: <div>\n</div>"],
  ],
  ["no tag with text behind it", "<rules> follow\nText\n</rules>", []],
  ["no tag that ends itself", '<file name="a" />\nText\n</rules>', []],
  ["no tag without an end", "<rules>\nText", []],
])("makes code of %s", (_, prompt, code) => {
  expect(codeIn(prompt)).toEqual(code);
});
