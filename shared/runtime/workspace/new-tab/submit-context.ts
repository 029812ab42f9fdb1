import type { AppRuntime } from "../../app-runtime.ts";
import type { ThreadRequest } from "../tabs/thread-request.ts";

/** What becomes of a new tab, which depends on where it stands. */
export interface NewTabSubmitContext {
  onTabConvert(request: ThreadRequest): Promise<unknown>;
  onOpenUrl(url: string, incognito: boolean): unknown;
  onClose(): void;
}

/** A tab of a list turns into what it opens. The draft of the chat column is in no list. */
export function submitContextOf(runtime: AppRuntime, tabId: string): NewTabSubmitContext {
  const list = () => runtime.panes.getTabStoreByTabId(tabId);
  return {
    onTabConvert: (request) =>
      list()?.createThreadFromNewTab(tabId, request) ??
      runtime.panes.chat.createThreadFromDraft(request),
    onOpenUrl: (url, incognito) =>
      list()?.createBrowserFromNewTab(tabId, incognito ? { url, incognito } : { url }) ??
      runtime.panes.navigation.smartOpenUrl(url, { incognito }),
    onClose: () => (list() ? list()?.closeTab(tabId) : runtime.panes.chat.discardDraft()),
  };
}
