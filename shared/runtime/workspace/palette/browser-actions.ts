/*
 * Builds the palette commands that open browser pages and exchange bookmark files. Each function
 * gives an empty list where the window cannot browse, so callers can spread the results without
 * asking first. That is decided when the list is built, while `canExecute` and `onSelect` look at
 * the runtime when they are called.
 */
import { t } from "@lingui/core/macro";
import { webSearchOrigin } from "../../../url/web-search.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { openBlankPage } from "../../browser/pages/open-blank-page.ts";
import { hasDialog } from "../../ground/overlay/overlay-client.ts";
import { fetchCommandCode } from "../../ground/page/fetch-code.ts";
import { keywordsOf } from "./keywords.ts";
import type { PaletteAction } from "./palette-records.ts";

/** Opens an empty page, and leads into its address field. */
export function newPageActions(runtime: AppRuntime): PaletteAction[] {
  // Asks about the tab type rather than `canBrowse`, which the other two go by.
  if (!runtime.canOpenTab("browser")) return [];
  return [
    {
      id: "new-tab",
      label: t`New browser tab`,
      shortcut: "mod+t",
      iconName: "plus",
      keywords: keywordsOf(t`new, tab, browser, web, open`),
      // Behind a dialog its field would get no keyboard. The palette gives way to what it opens.
      canExecute: () => runtime.actions.isOpen || !hasDialog(),
      onSelect: () => void openBlankPage(runtime),
    },
  ];
}

/** Opens the start page of the search engine. */
export function startPageActions({ api, browser, canBrowse }: AppRuntime): PaletteAction[] {
  if (!canBrowse) return [];
  return [
    {
      id: "browser-tab",
      label: t`Open browser tab`,
      iconName: "globe",
      keywords: keywordsOf(t`browser, web, chrome, tab, browse, internet`),
      // The address is worked out on selection, from the API's base URL at that moment.
      onSelect: () => void browser.openUrl({ url: webSearchOrigin(api.baseUrl) }),
    },
  ];
}

/** Files in which browsers exchange bookmarks. */
export function bookmarkFileActions(runtime: AppRuntime): PaletteAction[] {
  if (!runtime.canBrowse) return [];
  // The code for bookmark files is fetched only once one of the two commands is chosen, and both
  // share this loader.
  const files = () =>
    fetchCommandCode(runtime, () => import("../../browser/bookmarks/bookmark-file-commands.ts"));
  return [
    {
      id: "import-bookmarks",
      label: t`Import bookmarks file`,
      iconName: "bookmark-simple",
      keywords: keywordsOf(t`bookmarks, import, file, html, browser`),
      // If the fetch yields no module, the command ends without doing anything.
      onSelect: async () => (await files())?.importBookmarkFile(runtime),
    },
    {
      id: "export-bookmarks",
      label: t`Export bookmarks`,
      iconName: "bookmark-simple",
      keywords: keywordsOf(t`bookmarks, export, save, file, html, browser`),
      onSelect: async () => (await files())?.exportBookmarks(runtime),
    },
  ];
}
