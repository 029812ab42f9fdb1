import { expect, test } from "vitest";
import { applyEdits } from "./apply-edits.ts";

test("a model that takes a blank of the file for a usual one is told how to write it", () => {
  const text = "Où est-il\u00a0?\r\n«\u202fParti\u202f»\r\n";
  const edit = (find: string) => () => applyEdits(text, [{ find, replace: "" }]);
  expect(edit("il ?\n« Parti")).toThrow(
    'in the file: "il ?\n« Parti". It has other blanks there: "il\\u00a0?\\r\\n«\\u202fParti"',
  );
  expect(edit("est-elle ?")).toThrow(/"est-elle \?"$/);
  expect(edit("il\u00a0?")().text).toBe("Où est-\r\n«\u202fParti\u202f»\r\n");
});
