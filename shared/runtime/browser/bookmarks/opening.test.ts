// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { replaceMembers } from "../../testing.ts";
import { startBrowser } from "../testing.ts";
import { bookmarkDisplayItem } from "./bookmark-display.ts";
import { type BookmarkRow, BookmarkTree } from "./bookmark-tree.ts";

function startBookmarks() {
  const started = startBrowser();
  const { bookmarks } = started.runtime;
  const row = (id: string, parent_id: string | null, url?: string) =>
    ({ id, parent_id, kind: url ? "item" : "folder", title: id, url: url ?? null }) as BookmarkRow;
  // The bar holds a, inner and c, and b lies in inner. There is no root for other bookmarks, so
  // typed hangs from nothing, but find still gives it by its id.
  const tree = new BookmarkTree([
    { ...row("bar", null), root_kind: "bar" },
    row("a", "bar", "https://a.test/"),
    row("inner", "bar"),
    row("c", "bar", "https://c.test/"),
    row("b", "inner", "https://b.test/"),
    row("typed", "other", "d.example.com"),
  ]);
  // Opening a whole folder looks it up by this method alone, so replacing it is enough to use the
  // fixed tree without a database.
  replaceMembers(bookmarks, { findById: (id: string) => tree.find(id) });
  const item = (id: string) => bookmarkDisplayItem(tree.find(id) as never);
  const shown = () => started.tabs.visualTabOrder.map(({ title }) => title);
  return { ...started, bookmarks, item, shown };
}

test("all pages of a folder open in its order, and only the first of them loads", async () => {
  const { bookmarks, calls, item, pageTab, shown, tabs } = startBookmarks();
  // The children are a, inner and c. The pages are a, b and c, as those in inner count too.
  expect(item("bar")).toMatchObject({ childCount: 3, urlDescendantCount: 3 });
  bookmarks.openAllInFolder(item("bar"));
  await vi.waitFor(() => expect(pageTab(0).page.isLive).toBe(true));
  expect(calls.filter((name) => name === "lifecycle.create")).toHaveLength(1);
  expect(shown()).toHaveLength(3);
  // The page b comes before c, because inner stands before c in the bar.
  expect(shown().slice(1)).toEqual(["b", "c"]);
  expect(tabs.activeTab).toBe(pageTab(0));
  // A view would load its page.
  expect([...tabs.dormantTabIds]).toEqual([pageTab(1).id, pageTab(2).id]);
});

test("a bookmark opens in the page that shows, unless it is to have a tab of its own", async () => {
  const { bookmarks, browser, calls, item, pageTab, runtime, tabs } = startBookmarks();
  bookmarks.open(item("a"));
  await vi.waitFor(() => expect(pageTab(0).page.isLive).toBe(true));
  bookmarks.open(item("b"));
  // What is typed at once is for that page.
  expect(runtime.shortcut.borrowedKeyboard.awaitsPage).toBe(true);
  await vi.waitFor(() => expect(calls.at(-1)).toBe("navigation.navigate"));
  // The second bookmark went into the tab of the first.
  expect(tabs.tabs).toHaveLength(1);
  bookmarks.open(item("c"), { newTab: true });
  expect(tabs.tabs).toHaveLength(2);
  await vi.waitFor(() => expect(pageTab(1).page.isLive).toBe(true));

  // Without its view the tab is still the active browser tab, so b opens there and not in a third
  // one.
  await browser.discardView(pageTab(1).browserTabId);
  bookmarks.open(item("b"));
  expect(tabs.tabs).toHaveLength(2);
  await vi.waitFor(() => expect(pageTab(1).url).toBe("https://b.test/"));

  // The stored text has no scheme and is completed on opening.
  bookmarks.open(item("typed"), { newTab: true });
  expect(pageTab(2).url).toBe("https://d.example.com");
});
