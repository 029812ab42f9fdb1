// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { filesAlone } from "./files-alone.ts";

test.each([
  ["a picture from a page", '<img src="a.png">', 1],
  ["a file", "", 1],
  ["cells with their picture", "<table><tr><td>5</td></tr></table>", 0],
])("of %s, files come only without words", (_, markup, count) => {
  const data = { files: [new File([], "a.png")], getData: () => markup };
  expect(filesAlone(data as unknown as DataTransfer)).toHaveLength(count);
});
