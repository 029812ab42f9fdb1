/*
 * Checks the regular expressions made from Chrome's address patterns and from globs. A row holds a
 * pattern, the addresses it must match and those it must not; a text that is no valid pattern has
 * an empty first list.
 */
import { expect, test } from "vitest";
import { matchGlob, matchPatterns } from "./match-pattern.ts";

test.each<[pattern: string, matching: string[], others: string[]]>([
  ["<all_urls>", ["http://a.example/", "file:///a"], ["about:blank", "chrome://settings/"]],
  [
    "*://*/*",
    ["https://a.example:80/?q", "http://localhost/", "http://[::1]:80/"],
    ["file:///a", "ws://a.example/"],
  ],
  ["http://[::1]:80/*", ["http://[::1]:80/a"], ["http://[::1]/a", "http://[::2]:80/a"]],
  [
    "https://*.example.com/*",
    ["https://example.com/", "https://a.b.example.com/x?y"],
    ["https://badexample.com/", "http://example.com/", "https://x.net/?https://a.example.com/"],
  ],
  [
    "http://localhost:8080/a*b",
    ["http://localhost:8080/a/b", "http://localhost:8080/a?x=b"],
    ["http://localhost/ab", "http://localhost:8080/ab/c"],
  ],
  ["file:///home/*", ["file:///home/a.html"], ["file:///etc/passwd"]],
  ["example.com", [], ["http://example.com/"]],
  ["https://a.*/*", [], ["https://a.b/"]],
  ["http:///x", [], ["http:///x"]],
])("%s", (pattern, matching, others) => {
  // Filtering keeps the order, so the result equals `matching` only when the whole first list is
  // found and nothing of the second.
  const found = [...matching, ...others].filter((url) => matchPatterns([pattern]).test(url));
  expect(found).toEqual(matching);
});

test("several patterns, none, and globs", () => {
  expect(
    matchPatterns(["http://a.example/*", "http://b.example/*"]).test("http://b.example/"),
  ).toBe(true);
  expect(matchPatterns([]).test("http://a.example/")).toBe(false);
  expect(matchPatterns([["http://a.example/*"]]).test("http://a.example/")).toBe(false);
  expect(matchGlob("*?.example/*").test("http://a.example/x")).toBe(true);
});
