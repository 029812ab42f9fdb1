/*
 * Checks which events reach extensions when the bookmark rows change, with a real ExtensionEvents
 * between made-up rows and a mocked bridge. A test calls start with the granted permissions and
 * the first rows, then change, which swaps the whole array and answers the events sent for it.
 * Steps within a test build on one another, as each change is compared with the rows before it.
 */
import { observable, runInAction } from "mobx";
import { expect, onTestFinished, test, vi } from "vitest";
import type { BrowserBridge } from "../../../types/browser-bridge.ts";
import { testRuntime } from "../../testing.ts";
import type { BookmarkRow } from "../bookmarks/bookmark-tree.ts";
import type { BrowserExtensionsLayer } from "./browser-extensions-layer.ts";
import { ExtensionEvents } from "./extension-events.ts";
import type { BrowserExtensionRows } from "./space-extensions.ts";

/**
 * The parent that row gives to bookmarks by default, so the pages below are its children.
 */
const bar = row("bar", { kind: "folder", root_kind: "bar", parent_id: null });

function row(id: string, fields: Partial<BookmarkRow> = {}): BookmarkRow {
  return {
    id,
    space_id: "home",
    parent_id: "bar",
    kind: "item",
    root_kind: null,
    title: id,
    url: `https://${id}.test/`,
    favicon_url: null,
    position: 1024,
    date_added: 0,
    ...fields,
  };
}

function start(permissions: string[], first: BookmarkRow[]) {
  // Shallow: only the exchange of the whole array counts as a change, not a write inside a row.
  const rows = observable.box(first, { deep: false });
  const read = vi.fn(() => rows.get());
  const bookmarks = Object.defineProperty({}, "rows", { get: read });
  const runtime = testRuntime({ bookmarks });
  const fireChromeEventAll = vi.fn(async (_: { events: { name: string }[] }) => {});
  const events = new ExtensionEvents(
    runtime,
    { profilePartitionForSpace: async () => "partition" } as never as BrowserExtensionsLayer,
    { fireChromeEventAll } as never as BrowserBridge,
    { permissions: new Set(permissions) } as never as BrowserExtensionRows,
  );
  onTestFinished(events.start());
  return {
    read,
    messages: fireChromeEventAll,
    /** Answers what extensions hear of it. */
    async change(now: BookmarkRow[]) {
      // Forgets the earlier calls, so that the answer holds only what this change causes.
      fireChromeEventAll.mockClear();
      runInAction(() => rows.set(now));
      // The message goes out after an awaited lookup of the partition. One turn of the timer queue
      // lets those promises settle before the calls are read.
      await new Promise((resolve) => setTimeout(resolve));
      return fireChromeEventAll.mock.calls.flatMap(([{ events }]) => events);
    },
  };
}

const many = Array.from({ length: 5000 }, (_, index) =>
  row(`page-${index}`, { position: (index + 1) * 1024 }),
);

test("bookmarks that no extension may read are neither followed nor told", async () => {
  const { change, messages, read } = start(["tabs"], [bar, ...many]);
  expect(await change([bar])).toEqual([]);
  expect(messages).not.toHaveBeenCalled();
  // Not even read once: the permission is checked before the rows are touched, so 5000 bookmarks
  // cost nothing here.
  expect(read).not.toHaveBeenCalled();
});

test("a change is told at once and by itself, however many bookmarks there are", async () => {
  const { change, messages } = start(["bookmarks"], []);
  // The first filling of an empty list isn't told as 5001 creations.
  expect(await change([bar, ...many])).toEqual([]);
  expect(await change([bar, ...many.slice(1)])).toMatchObject([
    { name: "bookmarks.onRemoved", values: ["page-0", { parentId: "bar", index: 0 }] },
  ]);
  // The 4999 pages that were left go at once: one event for each, yet a single message. The count
  // starts from zero, since change clears the mock.
  expect(await change([bar])).toHaveLength(4999);
  expect(messages).toHaveBeenCalledTimes(1);
  // The same folder in another space: a switch of spaces isn't told as changes to bookmarks.
  expect(await change([{ ...bar, space_id: "work" }])).toEqual([]);
});

test("an extension hears what has become of each bookmark", async () => {
  const [a, b, c] = ["a", "b", "c"].map((id, index) => row(id, { position: index + 1 })) as [
    BookmarkRow,
    BookmarkRow,
    BookmarkRow,
  ];
  const { change } = start(["bookmarks"], [bar, a, b, c]);
  // Position 0 puts c ahead of a at 1 and b at 2, so its index goes from 2 to 0. Its title changes
  // too, but only the move is expected.
  const first = { ...c, position: 0, title: "Renamed too" };
  const moved = (id: string, index: number, oldIndex: number) => ({
    name: "bookmarks.onMoved",
    values: [id, { parentId: "bar", index, oldParentId: "bar", oldIndex }],
  });
  expect(await change([bar, first, a, b])).toEqual([moved("c", 0, 2)]);
  // Position 9 sorts it after c, a and b, hence the index 3 below.
  const folder = row("f", { kind: "folder", url: null, position: 9 });
  expect(await change([bar, { ...first, title: "See" }, a, b, folder])).toEqual([
    { name: "bookmarks.onChanged", values: ["c", { title: "See", url: "https://c.test/" }] },
    {
      name: "bookmarks.onCreated",
      values: ["f", { id: "f", title: "f", dateAdded: 0, index: 3, parentId: "bar" }],
    },
  ]);
});
