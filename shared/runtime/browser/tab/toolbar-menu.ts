/*
 * Builds the entries of the toolbar menu from the page's address and privacy, the session and the
 * bookmarks. The ids and their order are the same at each call: an entry that doesn't apply stays
 * in the list with available set to false. Nothing is kept between calls, so the list is as
 * current as its last call.
 */
import { t } from "@lingui/core/macro";
import type { TabType } from "../../../types/tab-config.ts";
import { webStoreExtensionId } from "../../../url/web-store.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { WebPage } from "../pages/web-page.ts";

export interface BrowserMenuItem {
  /**
   * Unique within the list, separators included.
   */
  id: string;
  label: string;
  /** In symbols, as in "⇧⌘F". */
  shortcut?: string;
  kind: "action" | "separator" | "zoom";
  available: boolean;
}

/** What the menu at the toolbar of a page offers. */
export function toolbarMenuOf({ incognito, url }: WebPage, runtime: AppRuntime): BrowserMenuItem[] {
  const isUser = runtime.session.isLoggedInAsUser;
  // Must be spread after menuItem, whose available is true and would otherwise win.
  const ifOffered = (type: TabType) => ({ available: runtime.canOpenTab(type) });
  // Names what a click will do, so a bar that is showing gives the label for hiding it.
  const bar = runtime.bookmarks.showBar ? t`Hide bookmarks` : t`Show bookmarks`;
  return [
    menuItem("newTab", t`New tab`, "⌘T"),
    menuItem("newIncognitoTab", t`New incognito tab`, "⇧⌘N"),
    separator("sep-1"),
    { ...menuItem("history", t`History`), ...ifOffered("browser-history") },
    menuItem("toggleBookmarksBar", bar, "⇧⌘B"),
    { ...menuItem("downloads", t`Downloads`), ...ifOffered("browser-downloads") },
    // None runs in a private page.
    { ...menuItem("extensions", t`Extensions`), available: !incognito },
    menuItem("find", t`Find in page`, "⌘F"),
    separator("sep-2"),
    // The AI can't see a private page.
    { ...menuItem("discussWithAi", t`Discuss with AI`), available: isUser && !incognito },
    { ...menuItem("zoom", t`Zoom`), kind: "zoom" },
    separator("sep-3"),
    {
      ...menuItem("addExtension", t`Add extension`),
      available: !incognito && webStoreExtensionId(url) !== null,
    },
    menuItem("openDevTools", t`Open developer tools`, "⇧⌘I"),
    { ...menuItem("settings", t`Settings`, "⌘,"), available: isUser },
  ];
}

function menuItem(id: string, label: string, shortcut?: string): BrowserMenuItem {
  // Without a shortcut the key is left out altogether, not set to undefined.
  return { id, label, ...(shortcut && { shortcut }), kind: "action", available: true };
}

function separator(id: string): BrowserMenuItem {
  return { id, label: "", kind: "separator", available: true };
}
