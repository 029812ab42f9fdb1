// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { replaceMembers } from "../../../testing.ts";
import type { OmniboxKeyword } from "../../extensions/browser-extensions-layer.ts";
import type { ExtensionOmniboxSuggestion } from "../../extensions/content-scripts-store.ts";
import { startBrowser } from "../../testing.ts";

/** Two tabs, and two extensions with a keyword each. */
async function start() {
  const { browser, pageTab, runtime } = startBrowser();
  replaceMembers(runtime, { webSuggestEnabled: false });
  const told: string[] = [];
  const answers: ((found: ExtensionOmniboxSuggestion[]) => void)[] = [];
  let setKeywords = (_keywords: OmniboxKeyword[]) => {};
  const keywords = [
    { extensionId: "notes", keyword: "No" },
    { extensionId: "words", keyword: "wo" },
  ];
  const tell =
    (what: string) =>
    async (...details: string[]) =>
      void told.push([what, ...details].join(" "));
  replaceMembers(browser, {
    listOmniboxKeywords: () => keywords,
    subscribeOmniboxKeywords(listener: typeof setKeywords) {
      setKeywords = listener;
      return () => {};
    },
    omniboxInputStarted: tell("started"),
    omniboxInputEntered: tell("entered"),
    omniboxInputCancelled: tell("cancelled"),
    omniboxInputChanged: () => new Promise((resolve) => answers.push(resolve)),
    getOmniboxDefaultSuggestion: async () => ({ description: "Find <match>it</match> &amp;lt;" }),
  });
  runtime.omnibox.init();
  for (const name of ["a", "b"]) await browser.openUrl({ url: `https://${name}.test/` });
  const type = (text: string, tab = pageTab(0)) => {
    tab.setAddressBarFocused(true);
    tab.beginSuggestions();
    tab.updateAddressInput(text);
  };
  return { answers, keywords, pageTab, setKeywords, told, type };
}

test("what follows a keyword is for its extension, whose rows alone show", async () => {
  const { answers, pageTab, told, type } = await start();
  const tab = pageTab(0);
  const rows = () => tab.unifiedSuggestions.map(({ label }) => label);
  type("no Old");
  type("no Oldest");
  answers[1]?.([{ content: "1", description: "<dim>First</dim>" }]);
  await vi.waitFor(() => expect(rows()).toEqual(["Find it &lt;", "First"]));
  answers[0]?.([]);
  await vi.waitFor(() => expect(rows()).toHaveLength(2));
  tab.moveSuggestion(1);
  await tab.openSuggestion();
  type("NO  Oldest ");
  await tab.openTypedAddress();
  expect(told).toEqual([
    "started notes",
    "entered notes 1 currentTab",
    "started notes",
    "entered notes  Oldest  currentTab",
  ]);
});

test("a keyword holds for the tab in which it was typed", async () => {
  const { pageTab, told, type } = await start();
  type("no x");
  type("c.test", pageTab(1));
  expect(pageTab(1).submitAddressInput("c.test")).toBe("https://c.test");
  await pageTab(0).openSuggestion();
  expect(told).toEqual(["started notes", "entered notes x currentTab"]);
});

test("another text ends it, and one extension hears of that before the next begins", async () => {
  const { keywords, pageTab, setKeywords, told, type } = await start();
  type("no x");
  type("wo y");
  await vi.waitFor(() =>
    expect(told).toEqual(["started notes", "cancelled notes", "started words"]),
  );
  // One that is removed hears nothing.
  setKeywords(keywords.slice(0, 1));
  type(" no z");
  expect(pageTab(0).submitAddressInput("no z")).toContain("search");
  expect(told).toHaveLength(3);
});
