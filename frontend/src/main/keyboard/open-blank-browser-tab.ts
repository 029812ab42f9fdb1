import type { AppRuntime } from "#shared/runtime/app-runtime.ts";

/** What is typed before the page is there goes to its address bar. Never rejects. */
export async function openBlankBrowserTab(
  { browser, panes }: AppRuntime,
  options: { incognito?: boolean } = {},
): Promise<void> {
  const endTypeAhead = captureTypeAhead();
  const id = await browser.openUrl({ url: "about:blank", ...options }).catch(() => null);
  const typed = endTypeAhead();
  const tab = panes.activePane.tabs.tabsOfType("browser").find((page) => page.browserTabId === id);
  tab?.setAddressBarFocused?.(true);
  if (typed) tab?.setInputUrl?.(typed);
}

/** Keeps characters from the page. Answers what ends that and hands them over. */
function captureTypeAhead(): () => string {
  let typed = "";
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.metaKey || event.ctrlKey || event.altKey || event.key.length !== 1) return;
    event.preventDefault();
    event.stopPropagation();
    typed += event.key;
  };
  window.addEventListener("keydown", onKeyDown, { capture: true });
  return () => {
    window.removeEventListener("keydown", onKeyDown, { capture: true });
    return typed;
  };
}
