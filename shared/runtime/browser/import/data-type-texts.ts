import { msg } from "@lingui/core/macro";
import type { BrowserImportDataType } from "../../../types/browser-import.ts";

/** What the user reads of each type, in the order in which they are offered. */
export const dataTypeTexts = {
  bookmarks: { title: msg`Bookmarks`, description: msg`Saved bookmarks and folders` },
  history: { title: msg`History`, description: msg`Browsing history and visits` },
  downloads: { title: msg`Downloads`, description: msg`Download records` },
  tabs: { title: msg`Open tabs`, description: msg`Currently open tabs` },
  cookies: { title: msg`Cookies`, description: msg`Website cookies (local to this desktop app)` },
  passwords: { title: msg`Passwords`, description: msg`Saved logins and credentials` },
} satisfies Record<BrowserImportDataType, object>;
