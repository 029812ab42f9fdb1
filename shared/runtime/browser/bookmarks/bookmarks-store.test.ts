/*
 * Runs the bookmarks store on two synced devices of one user, and on one alone where a second adds
 * nothing. A test changes bookmarks through one store, waits with until for the rows to arrive,
 * and then compares titles or counts of rows. The three root folders count as rows, so an empty
 * store has three, and each folder or bookmark adds one. Two tests disconnect both databases, let
 * the devices change the same folders, and connect them again to see how the results come
 * together.
 */
import { autorun } from "mobx";
import { expect, onTestFinished, test } from "vitest";
import { until } from "#platform/sync-engine/testing.ts";
import { startConversation } from "../../../../tests/helpers/thread-device.ts";
import { readBookmarkFile } from "./bookmark-file.ts";
import { exportBookmarks } from "./bookmark-file-commands.ts";
import type { BookmarksStore } from "./bookmarks-store.ts";

/** Two devices of one user. */
async function startDevices() {
  const { openDevice } = await startConversation();
  const open = async () => {
    const { runtime } = await openDevice();
    const { bookmarks, db } = runtime;
    bookmarks.init();
    // Stands in for a view: the store follows its rows only once something observes them, and the
    // tests read them outside of MobX.
    const stop = autorun(() => bookmarks.rows);
    onTestFinished(() => {
      stop();
      bookmarks.close();
    });
    // The id of the bar is read on the next line, so all three root folders must be there first.
    await until(() => bookmarks.tree.length === 3);
    return { bookmarks, db, runtime, bar: bookmarks.barNode?.row.id as string };
  };
  return [await open(), await open()] as const;
}

const titlesIn = (bookmarks: BookmarksStore, folderId: string) =>
  bookmarks.folderChildrenDisplay(folderId).map(({ title }) => title);

const page = { url: "https://a.example/", title: "A" };

test("a page is bookmarked on all devices, and on none after a second press", async () => {
  const [here, there] = await startDevices();
  // The bar is still empty here, so this bookmark is its first and makes the bar show.
  await here.bookmarks.togglePage(page);
  expect(here.bookmarks.showBar).toBe(true);
  await until(() => there.bookmarks.isBookmarked(page.url));
  await there.bookmarks.togglePage(page);
  await until(() => !here.bookmarks.isBookmarked(page.url));

  // Both presses start at once but take turns: the first adds the page, the second finds it in the
  // database and takes it out again. Only the three roots remain.
  await Promise.all([here.bookmarks.togglePage(page), here.bookmarks.togglePage(page)]);
  await until(() => here.bookmarks.rows.length === 3);
});

test("a page that is taken out of its folders can be put back there, by its names", async () => {
  const [here, there] = await startDevices();
  const folder = await here.bookmarks.createFolder({ parentId: here.bar, title: "Folder" });
  const { url } = page;
  await here.bookmarks.createItem({ parentId: folder, url, title: "My own name" });
  await here.bookmarks.createItem({ parentId: here.bar, url, title: "Second" });
  // Three roots, the folder and two bookmarks of the same page make six. Taking the page out
  // leaves four, as the folder stays.
  await until(() => there.bookmarks.rows.length === 6);
  const before = here.bookmarks.rows.map((row) => ({ ...row }));
  await here.bookmarks.togglePage(page);
  await until(() => there.bookmarks.rows.length === 4);
  const { messages } = here.runtime.toast;
  expect(messages.map(({ message }) => message)).toEqual(["2 bookmarks removed"]);
  // Undo puts the deleted rows back whole, so each has its own title, folder and position again,
  // and not the title of the page that was toggled.
  messages[0]?.onUndo?.();
  for (const { bookmarks } of [here, there]) {
    await until(() => bookmarks.rows.length === 6);
    expect(titlesIn(bookmarks, folder)).toEqual(["My own name"]);
    expect(titlesIn(bookmarks, here.bar)).toEqual(["Folder", "Second"]);
  }
  expect(here.bookmarks.rows).toHaveLength(before.length);
});

test("a folder that was deleted comes back with all that was in it", async () => {
  const [here, there] = await startDevices();
  const folder = await here.bookmarks.createFolder({ parentId: here.bar, title: "Folder" });
  const inner = await here.bookmarks.createFolder({ parentId: folder, title: "Inner" });
  for (const title of ["A", "B"]) {
    await here.bookmarks.createItem({ parentId: inner, url: page.url, title });
  }
  await here.bookmarks.removeWithUndo(folder);
  await until(() => there.bookmarks.rows.length === 3);
  const [toast] = here.runtime.toast.messages;
  // Four rows are deleted, but the message counts pages only: A and B, not the two folders.
  expect(toast?.message).toBe("2 bookmarks removed");
  toast?.onUndo?.();
  // Three roots, two folders and two bookmarks.
  await until(() => there.bookmarks.rows.length === 7);
  expect(titlesIn(there.bookmarks, inner)).toEqual(["A", "B"]);
});

test("what two devices do without a connection comes together, and nothing is lost", async () => {
  const [here, there] = await startDevices();
  const { bar } = here;
  const [folder, other] = [
    await here.bookmarks.createFolder({ parentId: bar, title: "Folder" }),
    await here.bookmarks.createFolder({ parentId: bar, title: "Other" }),
  ];
  // The other device puts a bookmark into one of these folders while offline, so it must have them
  // before the connection goes.
  await until(() => there.bookmarks.findById(other) !== null);
  await Promise.all([here.db.disconnect(), there.db.disconnect()]);

  await there.bookmarks.createItem({ parentId: folder, ...page });
  await there.bookmarks.createItem({ parentId: bar, url: "https://b.example/", title: "B" });
  await here.bookmarks.createItem({ parentId: bar, url: "https://c.example/", title: "C" });
  // This device knows nothing of the bookmark A that lies in the folder by now, so it deletes the
  // folder alone. The row of A survives with a parent that is gone.
  await here.bookmarks.remove(folder);
  await Promise.all([here.db.connect(), there.db.connect()]);

  for (const { bookmarks } of [here, there]) {
    await until(() => titlesIn(bookmarks, bar).toSorted().join() === "B,C,Other");
    // A has lost its folder, so the tree shows it among the other bookmarks.
    expect(titlesIn(bookmarks, bookmarks.otherNode?.row.id ?? "")).toEqual(["A"]);
  }
  // Each device put its bookmark after Other without knowing of the other one, so B and C can have
  // the same position, 3072 after 1024 and 2048. The order must still be equal on both.
  expect(titlesIn(here.bookmarks, bar)).toEqual(titlesIn(there.bookmarks, bar));
});

test("folders that two devices have moved into each other stay within reach", async () => {
  const [here, there] = await startDevices();
  const add = (title: string) => here.bookmarks.createFolder({ parentId: here.bar, title });
  const [a, b] = [await add("A"), await add("B")];
  await until(() => there.bookmarks.findById(b) !== null);
  await Promise.all([here.db.disconnect(), there.db.disconnect()]);
  // On each device the move is allowed, since both folders still lie side by side in the bar
  // there. Together they make a ring that hangs from no root.
  await here.bookmarks.move(a, { parentId: b });
  await there.bookmarks.move(b, { parentId: a });
  await Promise.all([here.db.connect(), there.db.connect()]);

  for (const { bookmarks } of [here, there]) {
    const other = bookmarks.otherNode?.row.id ?? "";
    await until(() => titlesIn(bookmarks, other).length === 1);
    const [top] = bookmarks.folderChildrenDisplay(other);
    // The tree moves one folder of the ring to the other bookmarks and leaves the second inside
    // it. Which one is on top follows from the order of the rows, so the titles are sorted.
    expect([top?.title, ...titlesIn(bookmarks, top?.id ?? "")].toSorted()).toEqual(["A", "B"]);
  }
});

test("moves within a folder and between folders, but none into itself", async () => {
  const [{ bar, bookmarks }] = await startDevices();
  const folder = await bookmarks.createFolder({ parentId: bar, title: "Folder" });
  const inner = await bookmarks.createFolder({ parentId: folder, title: "Inner" });
  const add = (title: string) =>
    bookmarks.createItem({ parentId: bar, title, url: `https://${title}.example/` });
  const [a] = [await add("a"), await add("b"), await add("c")];
  const listed = (id = bar) => titlesIn(bookmarks, id).join(" ");

  // An index beyond the end means the last place.
  await bookmarks.move(a, { index: 9 });
  await until(() => listed() === "Folder b c a");
  // The index counts without the moved bookmark: among Folder, b and c, place 1 is right after
  // Folder.
  await bookmarks.move(a, { index: 1 });
  await until(() => listed() === "Folder a b c");
  await bookmarks.move(a, { parentId: inner });
  await until(() => listed(inner) === "a");
  // Into itself, into a folder within it, into a bookmark, and into a folder that does not exist:
  // each of these moves is dropped without an error.
  for (const parentId of [folder, inner, a, crypto.randomUUID()]) {
    await bookmarks.move(folder, { parentId });
  }
  // Root folders have no parent, and by that both move and remove leave them alone.
  await bookmarks.move(bar, { parentId: bookmarks.otherNode?.row.id });
  await bookmarks.remove(bar);
  // Takes Inner and a along, since a was moved into Inner above.
  await bookmarks.remove(folder);
  await until(() => listed() === "b c");
  expect(bookmarks.rows).toHaveLength(3 + 2);
});

test("saves what the dialog asks for, and keeps the question when that fails", async () => {
  const [{ bar, bookmarks, db }] = await startDevices();
  const id = await bookmarks.createItem({ parentId: bar, ...page });
  bookmarks.requestEdit(id);
  await until(() => bookmarks.pendingEdit !== null);
  // A blank address counts as none, so nothing is saved and the question stays open.
  await bookmarks.confirmEdit({ title: "New", url: " " });
  expect(bookmarks.pendingEdit?.title).toBe("A");

  const { update } = db;
  // The failed write must reach the caller as an error, while the request keeps its id so that the
  // user can try again.
  db.update = () => Promise.reject(new Error("The disk is full"));
  await expect(bookmarks.confirmEdit({ title: "New", url: page.url })).rejects.toThrow("full");
  expect(bookmarks.pendingEdit).not.toBeNull();
  db.update = update;
  await bookmarks.confirmEdit({ title: " New ", url: page.url });
  expect(bookmarks.pendingEdit).toBeNull();
  await until(() => titlesIn(bookmarks, bar)[0] === "New");

  bookmarks.requestEdit(id);
  // An address typed without a scheme is completed before it is stored.
  await bookmarks.confirmEdit({ title: "New", url: "b.example.com/docs" });
  await until(() => bookmarks.isBookmarked("https://b.example.com/docs"));
});

test("proposes what begins with the words before what holds them", async () => {
  const [{ bar, bookmarks }] = await startDevices();
  for (const title of ["A long read", "Reading list", "Weather"]) {
    // The lengths 11, 12 and 7 give each bookmark an address of its own in which the query cannot
    // be found.
    await bookmarks.createItem({ parentId: bar, title, url: `https://${title.length}.example/` });
  }
  await until(() => bookmarks.flatItems.length === 3);
  const titles = (query: string) => bookmarks.suggest(query).map(({ title }) => title);
  // Blanks around the query and capitals do not matter. Reading list begins with it and scores
  // 100, A long read holds it further on and scores 50, and Weather drops out.
  expect(titles(" READ")).toEqual(["Reading list", "A long read"]);
  expect(titles("")).toHaveLength(3);
});

test("a folder that was deleted comes back to its place from a file, and nothing is there twice", async () => {
  const [{ bar, bookmarks, runtime }, there] = await startDevices();
  await bookmarks.createItem({ parentId: bar, ...page });
  const folder = await bookmarks.createFolder({ parentId: bar, title: "Work" });
  await bookmarks.createItem({ parentId: folder, url: "https://b.example/", title: "B" });
  await bookmarks.createItem({ parentId: bar, url: "https://c.example/", title: "C" });
  let text = "";
  // Catches the text of the exported file instead of saving it.
  runtime.downloadFile = (_name, data) => {
    text = data;
  };
  await exportBookmarks(runtime);
  await bookmarks.remove(folder);
  await until(() => titlesIn(bookmarks, bar).join() === "A,C");
  const found = readBookmarkFile(text);
  // The first pass brings back B and skips A and C. The second finds all three and adds nothing.
  // The folder itself is not counted.
  for (const imported of [1, 0]) {
    expect(await bookmarks.merge(found ?? {})).toEqual({ imported, skipped: 3 - imported });
  }
  await until(() => titlesIn(there.bookmarks, bar).join() === "A,Work,C");
  expect(there.bookmarks.flatItems.map(({ title }) => title).toSorted()).toEqual(["A", "B", "C"]);
});

test("a folder without a name comes with all that it holds, and once", async () => {
  const [{ bookmarks }, there] = await startDevices();
  const nameless = { bar: [{ title: "", children: [page] }] };
  // The folder is stored as Untitled, and the second pass must recognise it under that name, or
  // the page would be there twice.
  for (const imported of [1, 0])
    expect(await bookmarks.merge(nameless)).toEqual({ imported, skipped: 1 - imported });
  await until(() => titlesIn(there.bookmarks, there.bar).length > 0);
  const [folder] = there.bookmarks.folderChildrenDisplay(there.bar);
  await until(() => titlesIn(there.bookmarks, folder?.id ?? "").join() === "A");
  expect(folder?.title).toBe("Untitled");
});
