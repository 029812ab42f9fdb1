/*
 * Follows mentions there and back: links are built, written into the text of a message and read
 * again, and must yield the same fields. The other tests cover what has to be refused and what
 * only looks like a link.
 */
import { expect, test } from "vitest";
import { WEB_ORIGIN } from "../build-settings/public-addresses.ts";
import type { Mention } from "../types/mention.ts";
import { deepLinkPath, deepLinkUrl } from "./build-deep-link.ts";
import { withoutLinkTargets } from "./markdown-links.ts";
import { mentionMarkdownLink, mentionUrl, normalizeMention } from "./mention-links.ts";
import { findMentionLinks, parseMentionLink } from "./parse-mention-link.ts";

test.each([
  [
    deepLinkPath.file("c1", "/docs//a b.md", { line: 3, endLine: 3 }),
    "/ref/file/c1/docs/a%20b.md#L3",
  ],
  [
    deepLinkPath.file("c", "a", { kind: "repo", line: 3, endLine: 7 }),
    "/ref/file/c/a?kind=repo#L3-L7",
  ],
  [deepLinkPath.file("c", "", { line: 0 }), "/ref/file/c"],
  [deepLinkPath.newThread({ prompt: "two words" }), "/ref/new?prompt=two+words"],
  [deepLinkPath.settings(), "/ref/settings"],
  [deepLinkPath.desktop("c", { space: "", sessionId: "s" }), "/ref/desktop/c?sessionId=s"],
  [
    deepLinkUrl.app("https://a.test/", "x/y", { view: "logs" }),
    "https://a.test/ref/app/x%2Fy?view=logs",
  ],
])("builds %s", (link, expected) => {
  expect(link).toBe(expected);
});

/**
 * The ")" would end a Markdown target and the "&" would split the query, so this address survives
 * only when it is escaped in the link.
 */
const page = "https://example.com/a_(b)?c=d&e";

test.each<Omit<Mention, "label">>([
  { id: "file:c:old/report (1).pdf", type: "file", containerId: "c", path: "old/report (1).pdf" },
  { id: "folder:c:code", type: "folder", itemType: "repo", containerId: "c", path: "code" },
  { id: "a", type: "app", appId: "a" },
  { id: "automation:a", type: "automation", automationId: "a" },
  { id: "skill:s", type: "skill", skillId: "s" },
  { id: "t", type: "thread", threadId: "t" },
  { id: "secret-collection:c", type: "secret-collection", collectionId: "c" },
  { id: "secret:s", type: "secret", secretId: "s" },
  { id: "tab:t", type: "tab", tabType: "browser", tabId: "t", url: page, computerId: "c" },
  { id: "tab:t", type: "tab", tabType: "file", tabId: "t", containerId: "c", path: "a b" },
  { id: "browser-tab:b", type: "browser-tab", browserTabId: "b", url: page },
  { id: "terminal:s", type: "terminal", sessionId: "s", computerId: "c" },
])("reads $id back from the text of a message", ({ url, ...fields }) => {
  // The "@" is to be dropped, while "]" and the backslash must come back from their escaped form.
  const mention = normalizeMention({ ...fields, url, label: "@a]b\\ (1)" });
  const link = mentionMarkdownLink(mention);
  // "[x] see " has 8 characters, hence the start. The last link has the right path but another
  // host, so it is no mention.
  expect(findMentionLinks(`[x] see ${link}) and [y](https://example.com/ref/app/a)`)).toEqual([
    {
      mention: expect.objectContaining({ ...fields, label: "a]b\\ (1)", url: mention.url }),
      start: 8,
      end: 8 + link.length,
    },
  ]);
  // Two links show that cutting one does not shift the place of the other.
  expect(withoutLinkTargets(`${link} and ${link}`)).toBe("a]b\\ (1) and a]b\\ (1)");
  // `url` now holds the in-app link, so the page's address must have moved to `pageUrl`.
  expect(mention.pageUrl).toBe(url);
  expect(parseMentionLink(mention.url, "")?.pageUrl).toBe(url);
});

test("only its address makes a link of what stands right behind a word, as in code and formulas", () => {
  // These brackets follow a word or another bracket and their targets have no scheme.
  // "[plan](plan.md)" has none either, but it follows a blank.
  const typed = "F[q](t/2) m[0][1](x) handlers[type](event.target)";
  expect(withoutLinkTargets(`${typed} 看[计划](https://a.test) [plan](plan.md)`)).toBe(
    `${typed} 看计划 plan`,
  );
});

test.each([
  ["tab", "Tab mention is missing tabId or tabType"],
  ["secret-collection", "Secret collection mention is missing collectionId"],
  ["folder", "File-system mention is missing containerId or path"],
] as const)("refuses a %s without its ids", (type, message) => {
  // `tabId` is given, so the tab lacks just its `tabType`; the message names both anyway.
  expect(() => mentionUrl({ id: "x", type, label: "x", tabId: "t" })).toThrow(message);
});

// A host that merely begins with ours fails, as do a broken escape and a file without a path. A
// message has an in-app link but is no kind of mention.
test.each([
  "no address",
  `${WEB_ORIGIN}/app/a`,
  `${WEB_ORIGIN}.evil.test/ref/app/a`,
  `${WEB_ORIGIN.replace("//app.", "//not")}/ref/app/a`,
  `${WEB_ORIGIN}/ref/app/%E0%A4%A`,
  `${WEB_ORIGIN}/ref/file/c`,
  `${WEB_ORIGIN}/ref/message/m`,
])("%s is no mention", (url) => {
  expect(parseMentionLink(url, "label")).toBeNull();
});

test("a long text may have a bracket that nothing closes", () => {
  const text = `[${"x".repeat(10_000_000)}`;
  // Compared before `expect`, so a failure reports a boolean and not ten million letters.
  expect(withoutLinkTargets(text) === text).toBe(true);
});
