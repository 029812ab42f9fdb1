/*
 * Checks the completion, the choice of a row and the questions that AddressSuggestions derives
 * from the text of a real AddressInput. The engine is a plain observable whose results are set by
 * hand and whose setText just records the query, so a test can read what was asked. An edit goes
 * through noteEdit and then type, as in the tab itself.
 */
import { action, observable } from "mobx";
import { expect, onTestFinished, test } from "vitest";
import type { OmniboxSuggestion } from "../omnibox/suggestion.ts";
import { WebPage } from "../pages/web-page.ts";
import { AddressInput } from "./address-input.ts";
import { AddressSuggestions } from "./address-suggestions.ts";

const unsent = { get: () => undefined, put() {}, remove() {} };

function startSuggestions() {
  const page = new WebPage({ url: "https://a.test/" });
  const input = new AddressInput("tab", page, () => unsent);
  const engine = observable({
    query: "",
    results: [
      { kind: "search", label: "two words", primary: { type: "navigate", url: "https://s.test/" } },
    ] as OmniboxSuggestion[],
    setText: action((text: string) => {
      engine.query = text;
    }),
    close() {},
  });
  const suggestions = new AddressSuggestions(input, page, engine);
  onTestFinished(() => suggestions.close());
  const edit = (text: string) => {
    // noteEdit compares the new text with what the field still holds, so it has to run before
    // type.
    suggestions.noteEdit(text);
    input.type(text);
    return suggestions.ghostParts?.completion;
  };
  return { edit, engine, suggestions };
}

test("Backspace takes the completion away first, which comes back with the next letter", () => {
  const { edit, suggestions } = startSuggestions();
  // The completion isn't armed yet, so a matching row alone shows nothing.
  expect(edit("two")).toBeUndefined();
  suggestions.armGhost(true);
  expect(edit("two ")).toBe("words");
  // The first Backspace is used up by the completion; the second finds none shown and is left to
  // the text.
  expect([suggestions.takeBackspace(), suggestions.ghostParts]).toEqual([true, null]);
  expect([suggestions.takeBackspace(), edit("two")]).toEqual([false, undefined]);
  expect(suggestions.takeCompletion()?.acceptedText).toBe("two words");
  expect(edit("two w")).toBe("ords");
});

test("without the completion Enter takes the text, unless a row is chosen", () => {
  const { edit, engine, suggestions } = startSuggestions();
  const { choice } = suggestions;
  const rowOf = (kind: "history" | "search", label: string, url: string) =>
    ({ kind, label, primary: { type: "navigate", url } }) as const;
  engine.results = [
    rowOf("history", "The news", "https://news.test/"),
    rowOf("search", "news", "https://s.test/?q=news"),
  ];
  suggestions.begin();
  suggestions.armGhost(true);
  expect([edit("news"), choice.row?.label]).toEqual([".test", "The news"]);
  // With the completion dismissed, the row for the typed text takes over from the history row that
  // completed it.
  suggestions.takeBackspace();
  expect(choice.row?.label).toBe("news");
  choice.move(-1);
  expect(choice.row?.label).toBe("The news");
});

test("nothing is asked for the page's own address, a long text, or before somebody shows the answers", () => {
  const { edit, engine, suggestions } = startSuggestions();
  const asked = (text: string) => {
    edit(text);
    return engine.query;
  };
  expect(asked("two")).toBe("");
  suggestions.begin();
  // The address with a space is trimmed before it is compared, and 2000 characters is the longest
  // text still asked.
  expect(["two w", "https://a.test/ ", "a".repeat(2001), "a".repeat(2000)].map(asked)).toEqual([
    "two w",
    "",
    "",
    "a".repeat(2000),
  ]);
  suggestions.end();
  expect([engine.query, asked("two")]).toEqual(["", ""]);
});
