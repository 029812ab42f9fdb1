// Who writes outside of a message while the page loads anew goes on there: the message box gets neither the keyboard nor a word.

import type { AppRuntime } from "../../app-runtime.ts";
import type { FileView } from "../../files/open-file/tab/file-tab.ts";
import { catchFirstWords, reserveFirstWords } from "../../ground/page/first-words.ts";
import {
  leadFirstWords,
  takeFirstWords,
  withoutCommands,
} from "../../ground/page/take-first-words.ts";
import { beginInWork } from "../../ground/page/writing-place.ts";
import type { BorrowedKeyboard } from "../../ground/shortcuts/borrowed-keyboard.ts";
import { safeSessionStorage } from "../../ground/storage/page-storage.ts";
import { readJson } from "../../ground/storage/read-json.ts";
import type { FrameStore } from "../frame/frame-store.ts";
import type { OpenTab } from "../tabs/open-tab.ts";
import type { Pane } from "./pane.ts";

const storageKey = "tovane:writing-in";
const newChatKey = "tovane:in-new-chat";

/** Its name is being typed there. */
const renamedChat = "[data-region=sidebar] li:has(input)";

/** No server has to answer for a page that comes from another window, so it does come, however busy the machine is. */
const longestMoveMs = 60_000;

/**
 * As the page goes, with the tab in which the user is writing, or the chat that is being renamed. Without both it is a place
 * that does not come back, such as a dialog.
 */
export function storeWriting(tab: OpenTab | null, frame?: FrameStore) {
  const view = tab?.type === "file" && !tab.content.readOnly ? tab.view : null;
  // The window may have taken the keyboard already.
  const { activeElement: field } = document;
  const search = field?.matches("[data-search]") ? (field as HTMLInputElement).value : undefined;
  const { editingThreadId: chatId, editingThreadValue: chatName } = frame ?? {};
  const chat = { chatId, chatName, isRenamed: chatName !== frame?.editingThreadOriginalTitle };
  safeSessionStorage.set(storageKey, JSON.stringify({ tabId: tab?.id, ...chat, search, ...view }));
}

/** As the page goes, too. The next one shows the new conversation again: what is typed meanwhile is for that. */
export function storeNewChat() {
  safeSessionStorage.set(newChatKey, "true");
}

export const wasInNewChat = () => safeSessionStorage.get(newChatKey) !== null;

export function forgetWriting() {
  for (const key of [storageKey, newChatKey]) safeSessionStorage.remove(key);
}

/** Answers whether the user was writing in the tab that shows, which gets what is typed from here on. */
export function resumeWriting(
  work: Pick<Pane, "activeTab" | "visible">,
  keyboard: BorrowedKeyboard,
  frame: FrameStore,
): boolean {
  const stored = readJson(safeSessionStorage, storageKey);
  if (!stored) return false;
  const { chatId, chatName = "" } = stored as Partial<Record<string, string>>;
  // The page before has stored half of the new name, so that the old one is a change too.
  if (chatId) frame.startEditingThread(chatId, stored.isRenamed ? "" : chatName, chatName);
  const findTab = () => {
    const tab = work.visible ? work.activeTab : null;
    return tab && tab.id === stored.tabId ? tab : null;
  };
  const tab = findTab();
  if (tab?.type === "file" && stored.place) {
    tab.takeOverView(stored as Partial<FileView>);
    tab.takeEarlyWords = reserveFirstWords();
  } else {
    const findPlace = () => {
      if (chatId && frame.editingThreadId) return renamedChat;
      const tab = findTab();
      return tab && `[data-tab-content][data-tab-id="${CSS.escape(tab.id)}"]`;
    };
    leadFirstWords(findPlace, (text) => typeAgain(text, keyboard), stored.search as string);
  }
  return tab !== null;
}

function typeAgain(text: string, { relay }: BorrowedKeyboard) {
  for (const key of text) relay?.sendOn(new KeyboardEvent("keydown", { key }));
}

/** The user has just dragged it here, and goes on in it. In a window that was opened for it they may have begun already. */
export function goOnIn(tab: OpenTab, runtime: Pick<AppRuntime, "browser" | "shortcut">) {
  beginInWork();
  // An editor that is there already gets the next letter by itself.
  if (tab.type === "file" && tab.placeToShow && !tab.readPlace) {
    catchFirstWords();
    tab.takeEarlyWords = reserveFirstWords();
  } else if (tab.type === "browser" && tab.isEmptyPage) {
    tab.setAddressBarFocused(true);
    takeFirstWords((words) => {
      const typed = tab.isAddressTyped ? tab.inputUrl : "";
      if (words) tab.setInputUrl(typed + withoutCommands(words));
    });
  } else if (tab.type === "browser" || (tab.type === "app" && tab.viewMode === "preview")) {
    const { browser, shortcut } = runtime;
    shortcut.borrowedKeyboard.awaitPage(longestMoveMs);
    takeFirstWords((words) => typeAgain(words, shortcut.borrowedKeyboard));
    if (tab.type === "app") return void window.tovane?.focus?.writeOn(`appPreview:${tab.id}`);
    browser.ensureBrowserTab(tab.browserTabId);
    browser.focusPage(tab.browserTabId);
  } else if (tab.type === "app") {
    // It shows what it is made of, and that can't be given what came before it.
    takeFirstWords(() => {});
  }
}
