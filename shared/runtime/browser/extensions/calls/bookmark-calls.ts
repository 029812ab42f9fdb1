import { textOf } from "../../../../json.ts";
import {
  type BookmarkNode,
  type BookmarkTree,
  withAllBelow,
} from "../../bookmarks/bookmark-tree.ts";
import type { ChromeApiContext, ChromeCalls } from "./chrome-call.ts";

const recentItems = 10;

/** What is shown may lag behind, so each reads what the database has. */
export const bookmarkCalls: ChromeCalls = {
  "bookmarks.getTree": async (_, context) =>
    (await readTree(context)).roots.map(toChromeBookmarkTree),

  "bookmarks.getSubTree": async ({ id }, context) =>
    (await find(context, id)).map(toChromeBookmarkTree),

  "bookmarks.get": async ({ idOrIdList }, context) => {
    const tree = await readTree(context);
    const nodes = [idOrIdList].flat().flatMap((id) => tree.find(textOf(id)) ?? []);
    return nodes.map(toChromeBookmarkNode);
  },

  "bookmarks.getChildren": async ({ id }, context) =>
    (await find(context, id)).flatMap(({ children }) => children).map(toChromeBookmarkNode),

  "bookmarks.getRecent": async ({ numberOfItems }, context) =>
    (await listNodes(context))
      .filter(isItem)
      .toSorted((a, b) => b.row.date_added - a.row.date_added)
      .slice(0, Number(numberOfItems) || recentItems)
      .map(toChromeBookmarkNode),

  /** Asked by a text, it finds pages alone. By its title a folder is found too. */
  "bookmarks.search": async ({ query, url, title }, context) => {
    const wanted = String(query ?? "").toLowerCase();
    const found = (await listNodes(context)).filter(
      (node) =>
        (isItem(node) || title !== undefined) &&
        `${node.row.title ?? ""}\n${node.row.url ?? ""}`.toLowerCase().includes(wanted) &&
        (url === undefined || node.row.url === url) &&
        (title === undefined || node.row.title === title),
    );
    return found.map(toChromeBookmarkNode);
  },

  "bookmarks.create": async ({ parentId, title, url, index }, context) => {
    const { bookmarks } = context.runtime;
    const tree = await readTree(context);
    const usual = tree.root("other") ?? tree.root("bar");
    const parent = parentId === undefined ? usual : tree.find(textOf(parentId));
    if (parent?.row.kind !== "folder") throw new Error("No parent for bookmark");
    const fields = { parentId: parent.row.id, title: textOf(title) ?? "" };
    const address = textOf(url);
    const id = await (address
      ? bookmarks.createItem({ ...fields, url: address })
      : bookmarks.createFolder(fields));
    if (typeof index === "number") await bookmarks.move(id, { index });
    return describe(context, id);
  },

  "bookmarks.move": async ({ id, parentId, index }, context) => {
    const place = {
      parentId: textOf(parentId),
      index: index === undefined ? index : Number(index),
    };
    await context.runtime.bookmarks.move(String(id), place);
    return describe(context, id);
  },

  "bookmarks.update": async ({ id, title, url }, context) => {
    const given = Object.entries({ title, url }).filter(([, value]) => typeof value === "string");
    await context.runtime.bookmarks.update(String(id), Object.fromEntries(given));
    return describe(context, id);
  },

  "bookmarks.remove": async ({ id }, context) => {
    const [node] = await find(context, id);
    if (node?.children.length) {
      throw new Error("Can't remove non-empty folder (use removeTree)");
    }
    await context.runtime.bookmarks.remove(String(id));
  },

  "bookmarks.removeTree": ({ id }, { runtime }) => runtime.bookmarks.remove(String(id)),
};

export function toChromeBookmarkNode(node: BookmarkNode) {
  const { row, parent } = node;
  return {
    id: row.id,
    title: row.title ?? "",
    dateAdded: row.date_added,
    /** Its place in its folder. */
    index: parent?.children.indexOf(node) ?? 0,
    ...(parent && { parentId: parent.row.id }),
    ...(row.kind === "item" && row.url && { url: row.url }),
  };
}

function toChromeBookmarkTree(node: BookmarkNode): object {
  const isFolder = node.row.kind === "folder";
  const children = isFolder && { children: node.children.map(toChromeBookmarkTree) };
  return { ...toChromeBookmarkNode(node), ...children };
}

const isItem = ({ row }: BookmarkNode) => row.kind === "item";

async function listNodes(context: ChromeApiContext): Promise<BookmarkNode[]> {
  return (await readTree(context)).roots.flatMap(withAllBelow).filter(({ parent }) => parent);
}

function readTree({ runtime }: ChromeApiContext): Promise<BookmarkTree> {
  return runtime.bookmarks.readTree();
}

async function find(context: ChromeApiContext, id: unknown): Promise<BookmarkNode[]> {
  const node = (await readTree(context)).find(textOf(id));
  return node ? [node] : [];
}

async function describe(context: ChromeApiContext, id: unknown) {
  const [node] = await find(context, id);
  return node ? toChromeBookmarkNode(node) : null;
}
