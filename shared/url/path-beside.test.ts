import { expect, test } from "vitest";
import { pathBeside } from "./path-beside.ts";

test.each([
  ["docs/a.md", "other.md#part", "docs/other.md", "#part"],
  ["docs/100%.md", "../my%20notes.md", "my notes.md", ""],
  ["docs/a.md", "100%.md", "docs/100%.md", ""],
  ["docs/a.md", "/top.md", "top.md", ""],
  ["docs/a.md", "./img/?raw=true", "docs/img/", ""],
  ["/home/anna/a.md", "b.md", "/home/anna/b.md", ""],
  ["/home/anna/a.md", "/etc/hosts", "/etc/hosts", ""],
])("in %s, %s names %s", (document, address, path, hash) => {
  expect(pathBeside(document, address)).toEqual({ path, hash });
});

test.each(["https://example.com/a.md", "//example.com", "mailto:a@b.c", "www.example.com"])(
  "%s names no file",
  (address) => expect(pathBeside("a.md", address)).toBeNull(),
);
