// Who writes in a file while the page loads anew goes on there: the message box gets neither the keyboard nor a word.

import type { FileView } from "../../files/open-file/tab/file-tab.ts";
import {
  catchFirstWords,
  reserveFirstWords,
  takeFirstWords,
} from "../../ground/page/first-words.ts";
import { beginInWork } from "../../ground/page/writing-place.ts";
import { safeSessionStorage } from "../../ground/storage/page-storage.ts";
import { readJson } from "../../ground/storage/read-json.ts";
import type { OpenTab } from "../tabs/open-tab.ts";
import { isWebContentTabType } from "../tabs/tab-snapshot-key.ts";

const storageKey = "tovane:writing-in";

/** As the page goes, with the tab in whose text the user is writing. */
export function storeWriting(tab: OpenTab | null) {
  const view = tab?.type === "file" && !tab.content.readOnly ? tab.view : null;
  if (!tab || !view?.place) return safeSessionStorage.remove(storageKey);
  safeSessionStorage.set(storageKey, JSON.stringify({ tabId: tab.id, ...view }));
}

/** Answers whether the user was writing in this tab, which gets what is typed from here on. */
export function resumeWriting(tab: OpenTab | null): boolean {
  const stored = readJson(safeSessionStorage, storageKey);
  if (!stored || tab?.type !== "file" || stored.tabId !== tab.id) return false;
  tab.takeOverView(stored as Partial<FileView>);
  tab.takeEarlyWords = reserveFirstWords();
  return true;
}

/** The user has just dragged it here, and goes on in it. In a window that was opened for it they may have begun already. */
export function goOnIn(tab: OpenTab) {
  beginInWork();
  if (tab.type === "file" && tab.view.place) {
    catchFirstWords();
    tab.takeEarlyWords = reserveFirstWords();
  }
  // A page can't be given what came before it.
  else if (isWebContentTabType(tab.type)) takeFirstWords(() => {});
}
