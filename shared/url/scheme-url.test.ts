/*
 * Checks that addresses of the desktop program's schemes become https origins for pages and turn
 * back without loss.
 */
import { expect, test } from "vitest";
import { fromPageUrl, schemeUrl, toPageUrl } from "./scheme-url.ts";

// Rows are read in both directions. In the fourth, "shell.invalid" stands in the path and not in
// the host, so nothing changes.
test.each([
  ["app://tovane/index.html?a=1#b", "https://tovane.shell.invalid/index.html?a=1#b"],
  ["tovane-local://media/home/a%20b.mp4", "https://media.local.invalid/home/a%20b.mp4"],
  ["tovane-mount://c0ffee/", "https://c0ffee.mount.invalid/"],
  ["https://example.com/shell.invalid/x", "https://example.com/shell.invalid/x"],
  ["tovane://thread/1", "tovane://thread/1"],
  ["about:blank", "about:blank"],
])("%s is %s in a page", (url, pageUrl) => {
  expect(toPageUrl(url)).toBe(pageUrl);
  expect(fromPageUrl(pageUrl)).toBe(url);
});

test("a page cannot name a scheme that the program does not serve", () => {
  expect(schemeUrl("app", "tovane", "x")).toBe("https://tovane.shell.invalid/x");
  expect(() => schemeUrl("file", "", "/etc/passwd")).toThrow("file");
});
