/*
 * Checks what a submit in a new tab turns into, with a real composer and tab store but suggestion
 * rows supplied by the test. `start` collects in `done` whatever the tab asks of its surroundings:
 * a message, an opened address or a close. The other tests work the list of rows and the inline
 * completion through the same setup.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import type { NewTabConfig } from "../../../types/tab-config.ts";
import type { OmniboxSuggestion } from "../../browser/omnibox/suggestion.ts";
import { SuggestionsEngine } from "../../browser/omnibox/suggestions-engine.ts";
import { testRuntime } from "../../testing.ts";
import { NewTabComposer } from "./new-tab-composer.ts";
import { NewTabStore } from "./new-tab-store.ts";

/**
 * One row for each outcome under test. The answer has 61 characters, one more than the toast
 * shows.
 */
const rows: OmniboxSuggestion[] = [
  {
    kind: "history",
    label: "Trains",
    primary: { type: "navigate", url: "https://www.rail.test/" },
  },
  { kind: "ask-ai", label: "Ask", primary: { type: "ask-ai", prompt: "asked" } },
  { kind: "answer", label: "4", primary: { type: "copy", text: "4".repeat(61) } },
];

/**
 * Leaving `results` out turns suggestions off, so that an ordinary tab asks with whatever is
 * typed. An empty array keeps them on without any row, which leaves the decision to the text.
 */
function start(options: Omit<NewTabConfig, "type">, results?: OmniboxSuggestion[]) {
  const runtime = testRuntime({ session: { canAccessApp: true, requireAuth: () => true } });
  Object.assign(runtime, { suggestionsEnabled: results !== undefined });
  const done: unknown[] = [];
  const context = {
    onTabConvert: async ({ message = "", visibility = "" }) =>
      done.push(`${visibility}: ${message}`),
    onOpenUrl: (url: string) => done.push(url),
    onClose: () => done.push("closed"),
  };
  const tab = new NewTabStore("tab", { type: "new", ...options }, runtime, { context });
  const engine = new SuggestionsEngine("new-tab");
  // Replaces the engine's getter, so the rows are the same whatever is typed.
  vi.spyOn(engine, "results", "get").mockReturnValue(results ?? []);
  const composer = new NewTabComposer(tab, engine);
  composer.init();
  onTestFinished(() => composer.close());
  return { composer, suggestions: composer.suggestions, input: tab.input, done, runtime };
}

const computer = { computerLanding: true };

// Asking directly keeps markdown and a leading tab: " **hi** " goes out as "**hi**". With
// suggestions on, "ra" takes the first row without a key being pressed, and "localhost:3000" opens
// by itself. A computer's tab never asks: what is no address becomes a search, with the markdown
// taken off, yet the underscores in "__init__.py" survive.
test.each([
  [{}, undefined, " \n", []],
  [{}, undefined, " \n\tDose\nA\t5 mg\n", ["private: \tDose\nA\t5 mg"]],
  [{}, undefined, "example.com", ["private: example.com"]],
  [{ incognito: true }, undefined, " **hi** ", ["incognito: **hi**"]],
  [{ incognito: true, allowIncognito: false }, undefined, "hi", ["private: hi"]],
  [{ conversationOnly: true }, rows, "ra", ["private: ra"]],
  [{}, rows, "ra", ["https://www.rail.test/"]],
  [{}, [], "localhost:3000", ["http://localhost:3000"]],
  [computer, undefined, "example.com/__init__.py", ["https://example.com/__init__.py"]],
  [computer, undefined, "tea & **cake**", ["http://search.localhost/search?q=tea%20%26%20cake"]],
])("a submit of %j, case %#", async (options, results, text, expected) => {
  const { composer, done, input } = start(options, results);
  input.setText(text);
  await composer.executeSubmit();
  expect(done).toEqual(expected);
});

test("arrows stop at the ends of the list, Tab goes round, and a copy empties the box", async () => {
  const { composer, input, runtime, suggestions } = start({}, rows);
  input.setText("ra");
  // The first row is already selected, so up stays at 0. Tab backwards then goes round to 2, where
  // down stays too.
  suggestions.moveSuggestion(-1);
  expect([suggestions.selectedSuggestionIndex, composer.isBrowseIntent]).toEqual([0, true]);
  suggestions.cycleSuggestion(-1);
  suggestions.moveSuggestion(1);
  expect([suggestions.selectedSuggestionIndex, composer.isCopyIntent]).toEqual([2, true]);

  const told = vi.spyOn(runtime.toast, "success");
  await composer.executeSubmit();
  // 60 of the 61 characters are shown, followed by an ellipsis.
  expect([told.mock.calls, input.text]).toEqual([[[`Copied ${"4".repeat(60)}…`]], ""]);
  // The same three rows leave only two in a computer's tab.
  expect(start(computer, rows).suggestions.count).toBe(2);
});

test("Backspace hides the completion first, and typing brings it back", () => {
  const { input, suggestions } = start({}, rows);
  input.setText("RA");
  expect(suggestions.inlineGhostParts).toEqual({ completion: "il.test", detail: " - Trains" });
  // The first Backspace is used up by hiding the completion. The second returns false, so it is
  // left to delete a letter.
  expect([1, 2].map(() => suggestions.handleInlineGhostBackspace())).toEqual([true, false]);
  input.setText("R");
  expect(suggestions.inlineGhostParts).toBe(null);
  input.setText("Ra");
  suggestions.acceptInlineCompletion();
  // Accepting appends to what was typed and keeps its capital R.
  expect([input.text, suggestions.inlineGhostParts]).toEqual(["Rail.test", null]);
});
