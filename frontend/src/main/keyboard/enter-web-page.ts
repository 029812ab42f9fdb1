import { runtime } from "../../runtime.ts";

/** From the client, Tab leads on into the web page beside it. */
export function enterWebPage({ shiftKey }: KeyboardEvent) {
  const { browser, panes } = runtime;
  const tabs = panes.shownPageTabs;
  const tab = tabs.find(({ id }) => panes.isActivePaneTab(id)) ?? tabs[0];
  if (tab) browser.stepIntoPage(tab.browserTabId, shiftKey);
}
