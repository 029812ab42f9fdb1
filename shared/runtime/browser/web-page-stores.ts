import type { StoreFactories } from "../runtime-stores.ts";
import { BookmarksStore } from "./bookmarks/bookmarks-store.ts";
import { BrowserChallengeStore } from "./challenge/browser-challenge-store.ts";
import { BrowserHistoryStore } from "./history/browser-history-store.ts";
import { BrowserImportStore } from "./import/browser-import-store.ts";
import { OmniboxKeywordStore } from "./omnibox/keywords/omnibox-keyword-store.ts";
import { PasswordFillStore } from "./passwords/password-fill-store.ts";

/** The stores of a window that has web pages in tabs. No other client downloads any of them. */
export const webPageStores = {
  browserHistory: (runtime) => new BrowserHistoryStore(runtime),
  bookmarks: (runtime) => new BookmarksStore(runtime),
  browserChallenge: (runtime) => new BrowserChallengeStore(runtime),
  browserImport: (runtime) => new BrowserImportStore(runtime),
  passwordFill: (runtime) => new PasswordFillStore(runtime),
  omnibox: (runtime) => new OmniboxKeywordStore(runtime),
} satisfies Partial<StoreFactories>;
