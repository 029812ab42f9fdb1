import { expect, test } from "vitest";
import { fsContentPath } from "./api-path.ts";

test("the path of a file keeps its folders and encodes everything else", () => {
  expect(fsContentPath("s 1", "c/1", "//a b/%2e%2e/x?.md")).toBe(
    "/spaces/s%201/fs/c%2F1/a%20b/%252e%252e/x%3F.md",
  );
});

test.each([
  ["c", "../../../account"],
  ["c", "a/./b"],
  ["..", "a"],
])("container %s with path %s would lead to another route", (container, path) => {
  expect(() => fsContentPath("s", container, path)).toThrow("cannot be part of a path");
});
