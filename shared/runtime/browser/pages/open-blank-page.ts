import type { AppRuntime } from "../../app-runtime.ts";

export const blankPage = "about:blank";

/** Opens an empty page, and leads into its address field. */
export async function openBlankPage(
  { browser, panes }: AppRuntime,
  options: { incognito?: boolean } = {},
): Promise<void> {
  const browserTabId = await browser.openUrl({ url: blankPage, ...options });
  const tabs = panes.all.flatMap((pane) => pane.tabs.tabsOfType("browser"));
  tabs.find((tab) => tab.browserTabId === browserTabId)?.setAddressBarFocused(true);
}
