// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { OmniboxBridge } from "../../../../types/extension-bridge.ts";
import type { ExtensionOmniboxSuggestion } from "../../../../types/extensions.ts";
import { replaceMembers } from "../../../testing.ts";
import { startBrowser } from "../../testing.ts";

/** Two tabs, and two extensions with a keyword each. */
async function start() {
  const { browser, pageTab, runtime } = startBrowser();
  replaceMembers(runtime, { webSuggestEnabled: false });
  const told: string[] = [];
  // One resolver for each change call, in call order, so a test can answer an older text after a
  // newer one.
  const answers: ((found: ExtensionOmniboxSuggestion[]) => void)[] = [];
  const keywords = { notes: "No", words: "wo" };
  // Passes the whole list each time, so naming fewer ids removes the others.
  const install = (...ids: (keyof typeof keywords)[]) =>
    browser.setExtensionActions(
      ids.map((extensionId) => {
        const keyword = keywords[extensionId];
        const action = { browserExtensionId: extensionId, title: extensionId, hasPopup: true };
        return { ...action, extensionId, keyword };
      }),
    );
  install("notes", "words");
  // Joins the input's values in key order after the verb, so an enter call reads "entered notes 1
  // currentTab".
  const tell = (what: string) => (input: object) =>
    void told.push([what, ...Object.values(input)].join(" "));
  const omnibox: OmniboxBridge = {
    async start(input) {
      tell("started")(input);
      const isNotes = input.extensionId === "notes";
      // Escaped twice on purpose: a single pass of unescaping turns &amp;lt; into &lt;, and a
      // second would wrongly yield a bare sign. For words, null means no default description.
      return isNotes ? { description: "Find <match>it</match> &amp;lt;" } : null;
    },
    change: () => new Promise((resolve) => answers.push(resolve)),
    enter: tell("entered"),
    cancel: tell("cancelled"),
  };
  replaceMembers(browser, { omnibox });
  runtime.omnibox.init();
  for (const name of ["a", "b"]) await browser.openUrl({ url: `https://${name}.test/` });
  const type = (text: string, tab = pageTab(0)) => {
    tab.setAddressBarFocused(true);
    tab.beginSuggestions();
    tab.updateAddressInput(text);
  };
  return { answers, browser, install, pageTab, told, type };
}

test("what follows a keyword is for its extension, whose rows alone show", async () => {
  const { answers, pageTab, told, type } = await start();
  const tab = pageTab(0);
  const rows = () => tab.unifiedSuggestions.map(({ label }) => label);
  type("no Old");
  type("no Oldest");
  answers[1]?.([{ content: "1", description: "<dim>First</dim>" }]);
  await vi.waitFor(() => expect(rows()).toEqual(["Find it &lt;", "First"]));
  // This answers "no Old" after "no Oldest" has replaced it. KeywordMode compares the parsed input
  // by identity and drops the late result.
  answers[0]?.([]);
  await vi.waitFor(() => expect(rows()).toHaveLength(2));
  // Moves from the default row to the extension's own, whose content "1" is sent in place of the
  // typed query.
  tab.moveSuggestion(1);
  await tab.openSuggestion();
  // The keyword matches in any case, and just one space after it is cut, so the query keeps its
  // other spaces. Submitting left the mode, hence a second "started notes".
  type("NO  Oldest ");
  await tab.openTypedAddress();
  expect(told).toEqual([
    "started notes",
    "entered notes 1 currentTab",
    "started notes",
    "entered notes  Oldest  currentTab",
  ]);
});

// With no default description, the first row shows the typed text, and opening it sends the query
// ABC-12, not the proposed ABC-120.
test("Enter sends what was typed, also where the extension only proposes something else", async () => {
  const { answers, pageTab, told, type } = await start();
  const tab = pageTab(0);
  type("wo ABC-12");
  answers[0]?.([{ content: "ABC-120", description: "The <match>next</match> one" }]);
  const rows = () => tab.unifiedSuggestions.map(({ label }) => label);
  await vi.waitFor(() => expect(rows()).toEqual(["wo ABC-12", "The next one"]));
  await tab.openSuggestion();
  expect(told).toEqual(["started words", "entered words ABC-12 currentTab"]);
});

// Typing in the second tab must not cancel the first tab's mode, so no "cancelled notes" appears.
test("a keyword holds for the tab in which it was typed", async () => {
  const { pageTab, told, type } = await start();
  type("no x");
  type("c.test", pageTab(1));
  expect(pageTab(1).submitAddressInput("c.test")).toBe("https://c.test");
  await pageTab(0).openSuggestion();
  expect(told).toEqual(["started notes", "entered notes x currentTab"]);
});

test("another text ends it, and one extension hears of that before the next begins", async () => {
  const { install, pageTab, told, type } = await start();
  type("no x");
  type("wo y");
  await vi.waitFor(() =>
    expect(told).toEqual(["started notes", "cancelled notes", "started words"]),
  );
  // An extension that is removed hears nothing.
  install("notes");
  // The leading space keeps this from counting as a keyword, though notes is still installed, so
  // nothing new is told.
  type(" no z");
  expect(pageTab(0).submitAddressInput("no z")).toContain("search");
  expect(told).toHaveLength(3);
});
