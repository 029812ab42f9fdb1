/*
 * Checks the step that `indentation` finds from a file's name and first lines, and that a typed
 * closing brace is indented anew.
 */
import { javascript } from "@codemirror/lang-javascript";
import { indentUnit } from "@codemirror/language";
import { EditorState } from "@codemirror/state";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { indentation } from "./indentation.ts";

// On a busy machine the parser would run out of time.
beforeAll(() => void vi.useFakeTimers({ toFake: ["Date"] }));
afterAll(() => void vi.useRealTimers());

// In the Python text the six blanks before `c` are no step that counts; the four before `return
// c`, beyond those of `if b:`, are. The Makefile has four blanks too, but its name decides first.
test.each([
  ["a.js", "", "  "],
  ["a.py", "def a(b,\n      c):\n    if b:\n\n        return c\n    return b\n", "    "],
  ["a.js", "/**\n * One\n */\nif (a) {\n\tif (b) {\n\t\tc();\n\t}\n}\n", "\t"],
  ["a.yaml", "a:\n  b:\n    - c\n", "  "],
  ["src/Makefile", "files = a \\\n    b\n", "\t"],
  ["main.go", "", "\t"],
])("one step in %s with %j is %j", (fileName, doc, unit) => {
  expect(EditorState.create({ doc, extensions: indentation(fileName) }).facet(indentUnit)).toBe(
    unit,
  );
});

test("a typed brace steps back", () => {
  const doc = "if (a) {\n    b();\n    ";
  const extensions = [javascript(), indentation("a.js")];
  const state = EditorState.create({ doc, selection: { anchor: doc.length }, extensions });
  // `indentOnInput` acts on typing, so the user event is needed.
  const { newDoc } = state.update(state.replaceSelection("}"), { userEvent: "input.type" });
  expect(newDoc.toString()).toBe("if (a) {\n    b();\n}");
});
