import { expect, test } from "vitest";
import { linkFromFile } from "./beside-file.ts";

test.each([
  ["plan.md", "tovane://file/c/my%20docs/plan.md"],
  ["./a%20b.md#L3", "tovane://file/c/my%20docs/a%20b.md#L3"],
  ["../notes/ä.txt", "tovane://file/c/notes/%C3%A4.txt"],
  ["/top.md", "tovane://file/c/top.md"],
  ["../../../other/secret.md", "tovane://file/c/other/secret.md"],
  ["https://example.org/a", "https://example.org/a"],
  ["//example.org/a", "//example.org/a"],
  ["#part", "#part"],
])("a markdown file leads from %j to %j", (href, link) => {
  expect(linkFromFile(href, "tovane://file/c/my%20docs/readme.md")).toBe(link);
});
