/*
 * Checks mergeBookmarks against rows held in memory. Each import's result is written back into
 * such rows by importInto, so a test can let one import follow another and see what the second
 * still finds new. The tree under a root is then read as one line of text by outline, which shows
 * order and nesting at once.
 */
import { expect, test } from "vitest";
import type { ImportedBookmark } from "../types/browser-import.ts";
import type { SqlRow } from "./engine.ts";
import { mergeBookmarks } from "./merge-bookmarks.ts";

/**
 * The merge finds a root by its root_kind, which must equal a key of the imported bookmarks. The
 * id is the same word here, so outline can start from "bar" or "other".
 */
const roots: SqlRow[] = ["bar", "other"].map((kind, index) => ({
  id: kind,
  parent_id: null,
  kind: "folder",
  root_kind: kind,
  title: kind,
  position: index,
}));

const page = (name: string): ImportedBookmark => ({ title: name, url: `https://${name}.example/` });
const folder = (title: string, ...children: ImportedBookmark[]) => ({ title, children });

/** As a user would have them after an import into these rows. */
function importInto(rows: SqlRow[], bar: ImportedBookmark[], other: ImportedBookmark[] = []) {
  const { added, moved, ...counts } = mergeBookmarks(rows, { bar, other }, 1);
  const positions = new Map(moved.map(({ id, position }) => [id, position]));
  // Rows that are not among the moved ones keep their position. Each row is copied, so what a test
  // holds from before the import does not change.
  const stayed = rows.map(
    (row): SqlRow => ({
      ...row,
      position: positions.get(String(row.id)) ?? Number(row.position),
    }),
  );
  return { rows: [...stayed, ...added], counts };
}

/** The titles in their order, with those of a folder in brackets. */
function outline(rows: SqlRow[], parentId = "bar"): string {
  // Position alone decides the order, since new rows are appended to the array wherever they
  // belong.
  return rows
    .filter(({ parent_id }) => parent_id === parentId)
    .toSorted((a, b) => Number(a.position) - Number(b.position))
    .map(({ id, kind, title }) =>
      kind === "folder" ? `${title}(${outline(rows, String(id))})` : title,
    )
    .join(" ");
}

const bar = [page("a"), folder("work", page("b"), folder("inner", page("c"))), page("d")];

test("the same folders and pages come in the same order, behind what was there, and only once", () => {
  // This page gets position 1024. None of the later bookmarks is known in the folder, so they go
  // behind its last row, to 2048, 3072 and 4096.
  const own = importInto(roots, [page("own")]);
  const first = importInto(own.rows, bar, [page("e")]);
  expect(outline(first.rows)).toBe("own a work(b inner(c)) d");
  expect(outline(first.rows, "other")).toBe("e");
  // Only pages count: a, b, c, d and e, but neither of the two folders.
  expect(first.counts).toEqual({ imported: 5, skipped: 0 });
  const second = importInto(first.rows, bar, [page("e")]);
  // Equal rows mean equal ids and positions too, so the second import has neither added nor moved
  // anything.
  expect(second).toEqual({ rows: first.rows, counts: { imported: 0, skipped: 5 } });
});

test("what was deleted comes back to its place, also where there is no room left", () => {
  let { rows } = importInto(roots, bar);
  for (let round = 0; round < 12; round++) {
    const gone = rows.find(({ title }) => title === "work");
    const between = page(`between-${round}`);
    rows = importInto(rows, [page("a"), between]).rows;
    rows = rows.filter((row) => row !== gone && !/^(b|c|inner|between.*)$/.test(String(row.title)));
    rows = importInto(rows, bar).rows;
    expect(outline(rows)).toBe("a work(b inner(c)) d");
  }
});

test("a page that was moved or whose folder has another name now is not new", () => {
  const { rows } = importInto(roots, bar);
  for (const row of rows) {
    if (row.title === "a") row.parent_id = "other";
    if (row.title === "work") row.title = "projects";
    if (row.title === "d") row.url = "https://d.example";
  }
  // The moved page, the pages of the renamed folder and the one without its last slash are all
  // found by address. As "work" then holds no new page, it is not made again.
  const again = importInto(rows, bar);
  expect(again.rows).toEqual(rows);
  // One new page is enough to bring the folder back. It goes to the end, since no imported
  // bookmark is known in the bar, and b stays where it is.
  const more = importInto(rows, [folder("work", page("b"), page("new"))]);
  expect(outline(more.rows)).toBe("projects(b inner(c)) d work(new)");
});

test("a page that lies in two folders there does so here, and nothing from outside the web comes along", () => {
  const script = { title: "script", url: "javascript:alert(1)" };
  const both = [page("a"), folder("f", page("a"), script), folder("empty")];
  const first = importInto(roots, both);
  expect(outline(first.rows)).toBe("a f(a) empty()");
  // Each a has a row of its own to match, which makes two skipped. The script is dropped before
  // counting, and so is in neither number.
  expect(importInto(first.rows, both).counts).toEqual({ imported: 0, skipped: 2 });
});
