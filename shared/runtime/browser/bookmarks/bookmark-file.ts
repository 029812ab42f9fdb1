import type { ImportedBookmark, ImportedBookmarks } from "../../../types/browser-import.ts";
import { webAddress } from "../../../url/web-address.ts";
import { escapeMarkup, unescapeMarkup } from "../markup-text.ts";
import type { BookmarkNode, BookmarkRootKind } from "./bookmark-tree.ts";

// The format in which browsers exchange bookmarks: HTML that is older than most of HTML.

const opening = `<!DOCTYPE NETSCAPE-Bookmark-file-1>
<META HTTP-EQUIV="Content-Type" CONTENT="text/html; charset=UTF-8">
<TITLE>Bookmarks</TITLE>
<H1>Bookmarks</H1>
<DL><p>
`;

/**
 * How files mark the root folders. What lies in none of them is among the other bookmarks. No browser has a mark for the
 * bookmarks of phones, so others read ours as a folder.
 */
const rootMarks: [mark: string, kind: BookmarkRootKind][] = [
  ["PERSONAL_TOOLBAR_FOLDER", "bar"],
  ["MOBILE_BOOKMARKS_FOLDER", "mobile"],
  ["UNFILED_BOOKMARKS_FOLDER", "other"],
];

/** A tag, its attributes, and the text behind it. */
const tags = /<(\/?dl|h3|a)\b([^"<>]*(?:"[^"]*"[^"<>]*)*)>([^<]*)/gi;

/** `titleOf` names the root folders too. */
export function writeBookmarkFile(
  roots: readonly BookmarkNode[],
  titleOf: (node: BookmarkNode) => string,
): string {
  const write = (node: BookmarkNode, indent: string): string => {
    const { date_added, favicon_url, kind, root_kind, url } = node.row;
    const title = escapeMarkup(titleOf(node));
    const added = `ADD_DATE="${Math.floor(date_added / 1000)}"`;
    if (kind !== "folder") {
      const icon = favicon_url
        ? ` ${favicon_url.startsWith("data:") ? "ICON" : "ICON_URI"}="${escapeMarkup(favicon_url)}"`
        : "";
      return `${indent}<DT><A HREF="${escapeMarkup(url ?? "")}" ${added}${icon}>${title}</A>\n`;
    }
    const [mark] = rootMarks.find(([, rootKind]) => rootKind === root_kind) ?? [];
    const heading = `<H3 ${added}${mark ? ` ${mark}="true"` : ""}>${title}</H3>`;
    const children = node.children.map((child) => write(child, `${indent}    `)).join("");
    return `${indent}<DT>${heading}\n${indent}<DL><p>\n${children}${indent}</DL><p>\n`;
  };
  const entries = roots
    .filter(({ children }) => children.length > 0)
    .flatMap((root) => (root.row.root_kind === "other" ? root.children : root));
  return `${opening}${entries.map((node) => write(node, "    ")).join("")}</DL><p>\n`;
}

/** Null when it is no such file. One that is cut off has what precedes the cut. */
export function readBookmarkFile(text: string): ImportedBookmarks | null {
  if (!/NETSCAPE-Bookmark-file/i.test(text.slice(0, 1000))) return null;
  const found = { bar: [], mobile: [], other: [] } satisfies ImportedBookmarks;
  const lists: ImportedBookmark[][] = [];
  /** What the next list holds. */
  let next: ImportedBookmark[] = found.other;
  for (const [, name = "", attributes = "", behind = ""] of text.matchAll(tags)) {
    const list = lists.at(-1) ?? found.other;
    const title = unescapeMarkup(behind).trim();
    switch (name.toLowerCase()) {
      case "dl":
        lists.push(next);
        break;
      case "/dl":
        lists.pop();
        break;
      case "a":
        list.push({
          title,
          url: attributeOf(attributes, "HREF"),
          addedAt: timeOf(attributes),
          faviconUrl: iconOf(attributes),
        });
        break;
      default: {
        const [, kind] = rootMarks.find(([mark]) => attributeOf(attributes, mark) === "true") ?? [];
        next = kind ? found[kind] : [];
        if (!kind) list.push({ title, addedAt: timeOf(attributes), children: next });
      }
    }
  }
  return found;
}

function timeOf(attributes: string): number | undefined {
  return Number(attributeOf(attributes, "ADD_DATE")) * 1000 || undefined;
}

function iconOf(attributes: string): string | null {
  const [address, picture] = [attributeOf(attributes, "ICON_URI"), attributeOf(attributes, "ICON")];
  return webAddress(address) ?? (picture?.startsWith("data:image/") ? picture : null);
}

function attributeOf(attributes: string, name: string): string | undefined {
  const [, value] = new RegExp(`\\b${name}\\s*=\\s*"([^"]*)"`, "i").exec(attributes) ?? [];
  return value === undefined ? undefined : unescapeMarkup(value);
}
