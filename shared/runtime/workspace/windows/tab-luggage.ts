import { t } from "@lingui/core/macro";
import { when } from "mobx";
import { isRecord, textOf } from "../../../json.ts";
import type { TabLuggage } from "../../../types/tab-drag.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { KeptPage } from "../../browser/page-scripts/page-forms.ts";
import type { SentEntry } from "../../browser/passwords/sent-entry.ts";
import type { FileView } from "../../files/open-file/tab/file-tab.ts";
import { fetchCode } from "../../ground/page/fetch-code.ts";
import type { OpenTab } from "../tabs/open-tab.ts";

// Drafts and the unsaved text of files lie where all windows find them. This is for what only its tab has.

/** Tabs that are dragged together go together, or not at all. */
export type PackedTabs = { luggage: Record<string, TabLuggage> } | { reasonToStay: string };

export async function packTabs(runtime: AppRuntime, tabs: readonly OpenTab[]): Promise<PackedTabs> {
  for (const tab of tabs) {
    const reasonToStay = await reasonToStayOf(runtime, tab);
    if (reasonToStay) return { reasonToStay };
  }
  const packed = tabs.map(async (tab) => [tab.id, await packTab(runtime, tab)] as const);
  return { luggage: Object.fromEntries(await Promise.all(packed)) };
}

export async function packTab(runtime: AppRuntime, tab: OpenTab): Promise<TabLuggage> {
  const isDormant = runtime.panes.getTabStoreByTabId(tab.id)?.dormantTabIds.has(tab.id);
  if (tab.type === "browser") {
    const text = tab.isAddressTyped ? tab.inputUrl : undefined;
    // A page that has crashed would only let the user wait.
    const page = tab.showsPage ? await packWebPage(runtime, tab.browserTabId) : null;
    const offers = runtime.passwordFill.filling?.prompts.entriesOf(tab.browserTabId);
    return { isDormant, text, page, offers };
  }
  if (tab.type === "app") {
    return { isDormant, page: await runtime.appViews?.readPage({ tabId: tab.id }) };
  }
  if (isDormant) return { isDormant };
  if (tab.type === "terminal") return { text: tab.lastDrawing };
  if (tab.type === "file") return { ...tab.view };
  if (tab.type === "thread" && tab.isIncognitoThread) {
    return { text: tab.content?.composer.input.submitText };
  }
  return {};
}

export function unpackTab(runtime: AppRuntime, tab: OpenTab, luggage: TabLuggage) {
  const text = textOf(luggage.text);
  const page = isRecord(luggage.page) ? (luggage.page as unknown as KeptPage) : null;
  if (tab.type === "browser") {
    if (text) tab.takeOverTypedAddress(text);
    if (page) void unpackWebPage(runtime, tab.browserTabId, page);
    const offers = Array.isArray(luggage.offers) ? (luggage.offers as SentEntry[]) : [];
    if (offers.length > 0) void runtime.passwordFill.takeOverOffers(tab.browserTabId, offers);
  } else if (tab.type === "app") {
    if (page) void runtime.appViews?.takeOverPage({ tabId: tab.id, page });
  } else if (tab.type === "terminal") {
    if (text) tab.takeOverDrawing(text);
  } else if (tab.type === "file") {
    tab.takeOverView(luggage as Partial<FileView>);
  } else if (tab.type === "thread" && text) {
    when(
      () => tab.content !== null,
      () => tab.content?.composer.input.restore(text, [], null),
    );
  }
}

/** Only the program has web pages, so no other client downloads this. */
const loadPageCode = () => import("../../browser/lifecycle/kept-pages.ts");

async function packWebPage(runtime: AppRuntime, browserTabId: string): Promise<KeptPage | null> {
  return (await fetchCode(loadPageCode)).packPage(runtime, browserTabId).catch(() => null);
}

async function unpackWebPage(runtime: AppRuntime, browserTabId: string, page: KeptPage) {
  await (await loadPageCode()).takeOverPage(runtime, browserTabId, page);
}

/** Null for a tab that can go. */
async function reasonToStayOf(
  { appViews, browser, session }: AppRuntime,
  tab: OpenTab,
): Promise<string | null> {
  const isSafe = async (id: string) => (await browser.asksBeforeLeaving(id, true)) === false;
  if (tab.type === "browser" && !(await isSafe(tab.browserTabId))) {
    return t`In another window this page would be loaded anew. The menu of its tab moves it all the same.`;
  }
  if (
    tab.type === "app" &&
    (await appViews?.asksBeforeLeaving({ tabId: tab.id, comesBack: true }))
  ) {
    return t`This app may lose what you have typed. Save it there before you move it to another window.`;
  }
  if (tab.type === "vault" && tab.vault?.hasUnstoredWork) {
    return t`The vault stays in this window while you edit a secret.`;
  }
  if (tab.type === "file" && tab.content.isDirty && !session.user) {
    return t`Save your changes before you move this file to another window.`;
  }
  if (tab.type === "desktop" && tab.isStarting) {
    return t`This screen is still opening. You can move it once it shows.`;
  }
  const isSecretDraft = tab.type === "thread" && tab.isIncognitoThread && tab.content !== null;
  if (isSecretDraft && (tab.activeEditMessageId || tab.content?.composer.input.hasFiles)) {
    return t`Send or discard your message before you move this conversation to another window.`;
  }
  return null;
}
