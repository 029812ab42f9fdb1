import { expect, test } from "vitest";
import { readBookmarkFile, writeBookmarkFile } from "./bookmark-file.ts";
import { type BookmarkRow, BookmarkTree } from "./bookmark-tree.ts";

const icon = "data:image/png;base64,iVBORw0KGgo=";

const row = (id: string, parent_id: string | null, fields: Partial<BookmarkRow>): BookmarkRow => ({
  id,
  parent_id,
  kind: fields.url ? "item" : "folder",
  root_kind: null,
  title: id,
  url: null,
  favicon_url: null,
  position: 0,
  date_added: 1_700_000_000_000,
  ...fields,
});

const titleOf = ({ row }: { row: BookmarkRow }) => row.title ?? "";

test("folders, order, times and icons survive the way out and back", () => {
  const { roots } = new BookmarkTree([
    row("bar", null, { root_kind: "bar" }),
    row("other", null, { root_kind: "other" }),
    row("mobile", null, { root_kind: "mobile" }),
    row(`<b>"Tom" & Jerry's</b> &amp;`, "bar", {
      url: "https://a.example/?a=1&b=%22",
      favicon_url: icon,
    }),
    row("work", "bar", { date_added: 1_600_000_000_000 }),
    row("inner", "work", {}),
    row("deep", "inner", { url: "https://b.example/", favicon_url: "https://b.example/i.png" }),
    row("last", "bar", { url: "https://c.example/" }),
    row("elsewhere", "other", { url: "https://d.example/" }),
    row("phone", "mobile", { url: "https://e.example/" }),
  ]);
  const [addedAt, faviconUrl] = [1_700_000_000_000, null];
  expect(readBookmarkFile(writeBookmarkFile(roots, titleOf))).toEqual({
    bar: [
      {
        title: `<b>"Tom" & Jerry's</b> &amp;`,
        url: "https://a.example/?a=1&b=%22",
        addedAt,
        faviconUrl: icon,
      },
      {
        title: "work",
        addedAt: 1_600_000_000_000,
        children: [
          {
            title: "inner",
            addedAt,
            children: [
              {
                title: "deep",
                url: "https://b.example/",
                addedAt,
                faviconUrl: "https://b.example/i.png",
              },
            ],
          },
        ],
      },
      { title: "last", url: "https://c.example/", addedAt, faviconUrl },
    ],
    other: [{ title: "elsewhere", url: "https://d.example/", addedAt, faviconUrl }],
    mobile: [{ title: "phone", url: "https://e.example/", addedAt, faviconUrl }],
  });
});

test("reads what another browser has written, up to where it is cut off", () => {
  const file = `<!DOCTYPE NETSCAPE-Bookmark-file-1>
<!-- This is an automatically generated file.
     DO NOT EDIT! -->
<META HTTP-EQUIV="Content-Type" CONTENT="text/html; charset=UTF-8">
<TITLE>Bookmarks</TITLE>
<H1>Bookmarks</H1>
<DL><p>
    <DT><H3 ADD_DATE="1798529105" LAST_MODIFIED="1798529107" PERSONAL_TOOLBAR_FOLDER="true">Lesezeichenleiste</H3>
    <DL><p>
        <DT><A HREF="https://one.example/?a=1&b=%222%22" ADD_DATE="1798529105">it&#39;s</A>
        <DT><H3 ADD_DATE="1798529105" LAST_MODIFIED="1798529107">Work</H3>
        <DL><p>
            <DT><A HREF="https://two.example/" ADD_DATE="1798529105"></A>
        </DL><p>
        <DT><A HREF="https://three.example/#x" ADD_DATE="1798529105">Last</A>
    </DL><p>
    <DT><A HREF="http://four.example/" ADD_DATE="1798529105">Elsewhere</A>
    <DT><A HREF="http://five.example/" ADD_DATE="1798529105" ICON="data:image/png;base64,iVB`;
  const [addedAt, faviconUrl] = [1_798_529_105_000, null];
  const page = (url: string, title: string) => ({ title, url, addedAt, faviconUrl });
  expect(readBookmarkFile(file)).toEqual({
    bar: [
      page("https://one.example/?a=1&b=%222%22", "it's"),
      { title: "Work", addedAt, children: [page("https://two.example/", "")] },
      page("https://three.example/#x", "Last"),
    ],
    other: [page("http://four.example/", "Elsewhere")],
    mobile: [],
  });
  for (const other of [
    "",
    "%PDF-1.7",
    '<!doctype html><dl><dt><a href="https://a.example/">A</a>',
  ]) {
    expect(readBookmarkFile(other)).toBeNull();
  }
});
