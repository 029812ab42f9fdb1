// @vitest-environment happy-dom

import { flushSync } from "react-dom";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test } from "vitest";
import { findOccurrences } from "#shared/sync/find-occurrences.ts";
import { visibleMarkdownText } from "#shared/sync/markdown/visible-text.ts";
import { PageServicesContext } from "../../components/page-services.ts";
import { TooltipGroup } from "../../components/tooltip/tooltip-group.tsx";
import { runtime } from "../../runtime.ts";
import { classifyEmbed } from "../embeds/classify-embed.ts";
import { MarkdownRenderer } from "./markdown-renderer.tsx";

/**
 * Each test gets a fresh element and root, so repeated calls to `draw` within one test update the
 * same mounted tree. Tests can therefore compare DOM nodes from before and after a redraw.
 */
let body: HTMLElement;
let root: Root;

beforeEach(() => {
  body = document.createElement("div");
  root = createRoot(body);
});

afterEach(() => root.unmount());

/**
 * `flushSync` makes React commit before this returns, so a test can read `body` on the next line.
 */
function draw(props: Parameters<typeof MarkdownRenderer>[0]) {
  flushSync(() =>
    root.render(
      <PageServicesContext value={runtime}>
        <TooltipGroup>
          <MarkdownRenderer {...props} />
        </TooltipGroup>
      </PageServicesContext>,
    ),
  );
}

const textsOf = (selector: string) =>
  Array.from(body.querySelectorAll(selector), ({ textContent }) => textContent);

test("marks a hit across bold text and in code, and scrolls to its first piece", () => {
  const content = "ab a**b**\n\n```python\nx\nab\n```";
  const text = visibleMarkdownText(content);
  // The search is for "AB" while the text has "ab", so the hits also depend on case being ignored.
  // There are three: the plain word, "a" with the bold "b", and the word in the code block. The
  // second, at index 1, is the active one.
  const findMatches = findOccurrences(text, "AB").map((range, index) => ({
    text,
    range: { ...range, active: index === 1 },
  }));
  draw({ content, findMatches });
  // Three hits give four marks, because the bold tag splits the second hit into two elements. Only
  // the first piece of it carries `data-find-active`, so scrolling has a single target.
  expect(textsOf("mark")).toEqual(["ab", "a", "b", "ab"]);
  expect(textsOf("[data-find-active]")).toEqual(["a"]);
});

test("keeps the nodes of finished blocks to the end, with one cursor behind the last text", () => {
  const content = `First\n\n${"More\n\n".repeat(30)}| a |\n|---|\n| cell |\n\n\`\`\`python\ncode\n\`\`\``;
  draw({ content: "First", isStreaming: true });
  const firstText = body.querySelector("p")?.firstChild;
  // The text grows by one character per step, so half-written table rows and code fences are drawn
  // too. The complete text is left for the finished draw after the loop.
  for (let end = 6; end < content.length; end++) {
    draw({ content: content.slice(0, end), isStreaming: true });
    const cursors = body.querySelectorAll(".streaming-cursor");
    expect(cursors).toHaveLength(1);
    const lastText = textsOf("p, th, td, pre").findLast(Boolean);
    // A code block holds the cursor before it has any text.
    expect([lastText, ""]).toContain(cursors[0]?.parentNode?.textContent);
  }
  draw({ content });
  // Identity is compared, not equality: a rebuilt paragraph with the same words would fail here.
  expect(body.querySelector("p")?.firstChild).toBe(firstText);
  expect(body.querySelector(".streaming-cursor")).toBeNull();
});

test("shows dates as they are written", () => {
  // The dates keep their own numbers, 3 and 10, as explicit values, while the ordinary list below
  // has none.
  draw({ content: "3. März: Blut\n10. März: Impfung\n\nThen:\n\n1. a\n2. b" });
  const items = [...body.querySelectorAll("li")];
  expect(items.map((item) => item.getAttribute("value"))).toEqual(["3", "10", null, null]);
  // Counting on from the first item would number these 4, 5 and 6. Each must keep the 4 it was
  // written with.
  draw({ content: "4. 1. 8:00 Müller\n4. 1. 8:15 Weber\n4. 1. 9:00 Horn" });
  expect([...body.querySelectorAll("ol > [value='4']")]).toHaveLength(3);
});

test("shows typed text as typed, but for its links", () => {
  // The stars stay because emphasis is not read, while the escaped bracket in a link's label
  // becomes a plain one. The address with `javascript:` yields only its label and no anchor.
  draw({ content: "**a** [b\\]](tovane://thread/t) [c](javascript:x)", plainText: true });
  expect(body.textContent).toBe("**a** b] c");
  expect(textsOf("a")).toEqual(["b]"]);
});

test("makes a chip of an outside link only where it stands alone", () => {
  draw({
    content:
      "[a](example.com)\n\nsee [b](example.com)\n\n- [c](example.com)\n\n[d](tovane://message/m).",
  });
  // The link in "see [b]" shares its line with a word and gets no chip. The link to a message gets
  // one although a full stop follows it.
  expect(textsOf(".tovane-mention-badge")).toEqual(["a", "c", "In reply to"]);
  expect(textsOf(".link-row")).toEqual(["a"]);
});

// The ending counts only in the path: a query or fragment after it does no harm, but "?a.png"
// alone does not make a picture. With `data:` the media type decides, so "data:text/html,a.png" is
// a chip despite its ending.
test.each([
  ["example.com/A.PNG?x=1", "image"],
  ["https://example.com/a.mp4#t=1", "video"],
  ["https://example.com/?a.png", "external"],
  ["data:image/png;base64,AA", "image"],
  ["data:text/html,a.png", "chip"],
  ["javascript:a.png", "chip"],
  ["file:///a.png", "external"],
  ["chart.png", "chip"],
  ["out/May 2026.pdf", "chip"],
  ["tovane://file/c/a.png", "file"],
  ["tovane://ref/file/c/a.png", "file"],
  ["tovane://store/x", "store"],
  ["tovane://store", "chip"],
])("draws the picture %s as %s", (url, kind) => {
  expect(classifyEmbed(url).kind).toBe(kind);
});
