// @vitest-environment happy-dom
import { EditorView } from "@codemirror/view";
import { expect, test } from "vitest";
import { FindBarStore } from "#shared/runtime/workspace/find/find-bar-store.ts";
import { CodeEditorFindAdapter } from "./code-editor-find-adapter.ts";
import { fileSearchExtensions } from "./search-matches.ts";

/**
 * Joins an editor and a find bar without drawing the bar. `shown` puts the bar's label and the
 * selection into one string, such as "2 of 4: 4-5", so a test checks both at once.
 */
function openBar(doc: string, cursor = 0) {
  const view = new EditorView({
    doc,
    selection: { anchor: cursor },
    extensions: [...fileSearchExtensions],
  });
  const find = new FindBarStore();
  find.setDriver(new CodeEditorFindAdapter(view, { find }));
  const shown = () => {
    const { from, to } = view.state.selection.main;
    return `${find.matchLabel}: ${from}-${to}`;
  };
  return { view, find, shown };
}

// From the cursor at 1, "f" skips the match at 0 and takes the one at 4. "food" fits only at 9,
// and "fool" then goes on to 14 instead of back to 4. A query without a match leaves the selection
// where it was.
test("a longer query stays at its match until that no longer fits", () => {
  const { find, shown } = openBar("foo fool food FOOL", 1);
  const type = (query: string) => {
    find.setQuery(query);
    return shown();
  };
  expect(["f", "fo", "foo", "food", "fool", "fool?"].map(type)).toEqual([
    "2 of 4: 4-5",
    "2 of 4: 4-6",
    "2 of 4: 4-7",
    "1 of 1: 9-13",
    "2 of 2: 14-18",
    "No results: 14-18",
  ]);
});

// Matches do not overlap, so "aaaa" holds two, at 0 and 2. With the cursor at 6 nothing follows,
// and the search wraps to 0. The inserted letter makes a third match at 5.
test("matches are walked through in a circle, and found anew after an edit", () => {
  const { view, find, shown } = openBar("aaaa.a", 6);
  find.setQuery("aa");
  expect(shown()).toBe("1 of 2: 0-2");
  find.next();
  expect(shown()).toBe("2 of 2: 2-4");
  find.next();
  find.prev();
  expect(shown()).toBe("2 of 2: 2-4");
  view.dispatch({ changes: { from: 6, insert: "a" } });
  find.next();
  expect(shown()).toBe("3 of 3: 5-7");
});

// Read as a pattern, "(a-b)" would be a group and match 5-8, without its brackets.
test("signs of a pattern are found as they are typed", () => {
  const { find, shown } = openBar("a.b (a-b) [a|b] a\\b");
  find.setQuery("(a-b)");
  expect(shown()).toBe("1 of 1: 4-9");
  find.setQuery("a\\b");
  expect(shown()).toBe("1 of 1: 16-19");
});

// The two matches are 6 and 7 characters long for the same query, so an end cannot be reckoned
// from the length of the query.
test("a match is selected whole, however it is spelled", () => {
  const { find, shown } = openBar("Straße, STRASSE");
  find.setQuery("strasse");
  expect(shown()).toBe("1 of 2: 0-6");
  find.next();
  expect(shown()).toBe("2 of 2: 8-15");
});
