/*
 * Checks the texts that a tool call is shown with, from the header and body of its row to result
 * previews and search citations. Each table pairs a call or a raw text with the exact words
 * expected. The calls are built from a few fields over fixed defaults, so a case lists only what
 * matters to it.
 */
import { expect, test } from "vitest";
import type { ToolCallSegment } from "../runtime/conversation/thread/records/segments.ts";
import { toolCallCitations, webSearchTitle } from "./citations.ts";
import { cleanToolErrorText, markdownToPlainText, resultPreviewText } from "./result-text.ts";
import { toolCallBadge } from "./tool-call-badge.ts";
import { toolCallBody } from "./tool-call-body.ts";

/**
 * The default is a finished terminal call with an empty input; the given fields replace whole
 * values, so `input` is not merged.
 */
function call(fields: Partial<ToolCallSegment>): ToolCallSegment {
  return { type: "tool_call", id: "1", name: "terminal", input: {}, status: "success", ...fields };
}

// A missing third entry means that no subtitle may appear: "Cancelled: Read a.md" has the path in
// its title already. The long path is cut to 67 characters, which is 72 less "Read" and a gap, and
// the dots follow.
test.each<[Partial<ToolCallSegment>, string, string?]>([
  [{ input: { run: { command: "ls -la" } }, status: "running" }, "Running", "ls"],
  [{ input: { run: { command: "ls", description: "Look around" } } }, "Look around", "ls"],
  [{ input: { run: { command: "make", description: "Run MAKE" } } }, "Ran", "make"],
  [{ name: "fs", input: { read: { path: "a.md" } }, status: "cancelled" }, "Cancelled: Read a.md"],
  [
    { name: "fs", input: { delete: { path: "a.md" } }, status: "awaiting_action" },
    "Delete",
    "a.md",
  ],
  [{ name: "fs", input: { read: { path: "a".repeat(80) } } }, "Read", `${"a".repeat(67)}...`],
  [{ name: "mail__send-draft" }, "Send Draft"],
  [{ name: "mail__send", meta: { appToolDisplayName: "Post" } }, "Post"],
])("%j is headed %j", (fields, title, subtitle) => {
  const { displayTitle, displaySubtitle } = toolCallBadge(call(fields), new Map());
  expect([displayTitle, displaySubtitle]).toEqual([title, subtitle]);
});

// The last row expands into texts that must come out unchanged, because their stars, underscores
// and tildes belong to names, sums and paths.
test.each([
  ["## **Bold _and_ more** ~~gone~~", "Bold and more gone"],
  ["- [![logo](a.png)](b) | `*code*` |", "logo *code*"],
  ["```ts\nlet a\n```", "let a"],
  ...["my_file_2.txt __init__.py", "2 * 3 * 4", "src/**/*.ts *.md ~/a ~/b"].map((t) => [t, t]),
])("%j reads %j", (markdown, plain) => {
  expect(markdownToPlainText(markdown)).toBe(plain);
});

// The quoted text is parsed first, and its blank line does not count towards the two lines. In the
// search, the null entry uses up the second place, so "late" is never reached. Broken JSON is
// shown as it stands.
test.each([
  [" null ", undefined],
  ['"# One\\n\\nTwo\\nThree"', "One\nTwo"],
  ['{"results":[{"title":"A","text":"| x |\\n---\\n*B*"},null,{"url":"late"}]}', "A — B"],
  ['{"broken', '{"broken'],
])("the result %j has the preview %j", (result, preview) => {
  expect(resultPreviewText(result)).toBe(preview);
});

// The container is needed here: a path from the input without one shows no picture. The endings
// are matched in any case, as "b.SVG" proves.
test("a call shows the picture that it names, in each format that a page draws", () => {
  const shows = (path: string) =>
    toolCallBody(call({ name: "fs", input: { read: { path, containerId: "main" } } })).hasImage;
  expect(["a.bmp", "b.SVG", "c.mp4", "d.heic"].map(shows)).toEqual([true, true, false, false]);
});

// The second text consists of nothing but a hint. Removing it would leave an empty error, so the
// whole message is kept.
test("an error loses the hints that are meant for the agent", () => {
  const hint = 'Call fs { action: "list" } first.';
  const error = `Error: ${JSON.stringify({ error: `No such file. ${hint}` })}`;
  expect([error, hint].map(cleanToolErrorText)).toEqual(["No such file.", hint]);
});

// A `link` counts as an address within search results, but an `href` among the citations does not.
// In a list of content blocks, only those of the type for search results are cited. A failed
// search is titled by its query, without a count.
test.each<[Partial<ToolCallSegment>, string[], string]>([
  [{ meta: { citations: [{ url: "a" }, { href: "b" }, 7] } }, ["a"], "Found 1 result"],
  [
    { result: { content: '{"results":[{"link":"a"},{"url":"b"}]}' }, input: { query: "cats" } },
    ["a", "b"],
    'Searching "cats": 2 results',
  ],
  [
    { result: { content: [{ url: "a" }, { type: "web_search_result", url: "b" }] } },
    ["b"],
    "Found 1 result",
  ],
  [
    { result: "{", meta: { citations: "no" }, input: { query: "x" } },
    [],
    'Searching "x": no results',
  ],
  [{ status: "error", errorText: "No network", input: { query: "x" } }, [], 'Search "x"'],
])("the search %j cites %j", (fields, urls, title) => {
  expect(toolCallCitations(call(fields)).map(({ url }) => url)).toEqual(urls);
  expect(webSearchTitle(call(fields))).toBe(title);
});
