/*
 * Answers the bookmark calls of extensions. A call reads the tree anew, looks up nodes by id and
 * turns them into the shape Chrome uses. Changes go through the bookmarks of the runtime, and the
 * tree is then read once more, so that the answer shows the place and texts a bookmark has ended
 * up with. Lookups give a list of one node or none, which lets the reading calls answer an unknown
 * id with an empty list.
 */
import { textOf } from "../../../../json.ts";
import {
  type BookmarkNode,
  type BookmarkRootKind,
  type BookmarkTree,
  withAllBelow,
} from "../../bookmarks/bookmark-tree.ts";
import type { ChromeApiContext, ChromeCalls } from "./chrome-call.ts";

/**
 * Used when the number asked for is absent, zero or no number.
 */
const recentItems = 10;

/** Extensions know that folder by its number, and the ones below it too: "1" is the bar. */
const topId = "0";
/**
 * The order is the numbering: "1" is the bar, "2" the other folder, "3" the mobile one. It also
 * gives their indexes 0 to 2 below the top, so another order would change what extensions know
 * them by.
 */
const rootKinds: BookmarkRootKind[] = ["bar", "other", "mobile"];

/** What is shown may lag behind, so each reads what the database has. */
export const bookmarkCalls: ChromeCalls = {
  "bookmarks.getTree": async (_, context) => (await find(context, topId)).map(toChromeBookmarkTree),

  "bookmarks.getSubTree": async ({ id }, context) =>
    (await find(context, id)).map(toChromeBookmarkTree),

  "bookmarks.get": async ({ idOrIdList }, context) => {
    const tree = await readTree(context);
    const nodes = [idOrIdList].flat().flatMap((id) => nodeOf(tree, id) ?? []);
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
    // Without a query the wanted text is empty and fits every node, so address and title alone
    // decide, both compared in full. The line break keeps a query from matching across the end of
    // a title and the start of an address.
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
    // Only an absent parent leads to the usual folder. One that is given but unknown ends in the
    // error below.
    const parent = parentId === undefined ? usual : nodeOf(tree, parentId);
    if (parent?.row.kind !== "folder" || parent.row.id === topId)
      throw new Error("No parent for bookmark");
    const fields = { parentId: parent.row.id, title: textOf(title) ?? "" };
    const address = textOf(url);
    // Without an address, or with an empty one, it becomes a folder.
    const id = await (address
      ? bookmarks.createItem({ ...fields, url: address })
      : bookmarks.createFolder(fields));
    // The place is set in a second step, so the answer is read only after it.
    if (typeof index === "number") await bookmarks.move(id, { index });
    return describe(context, id);
  },

  "bookmarks.move": async ({ id, parentId, index }, context) => {
    // Looking the parent up turns a root's number, such as "1", into the id of its row. An unknown
    // id is passed on as given.
    const [parent] = await find(context, parentId);
    const place = {
      parentId: parent?.row.id ?? textOf(parentId),
      index: index === undefined ? index : Number(index),
    };
    await context.runtime.bookmarks.move(String(id), place);
    return describe(context, id);
  },

  "bookmarks.update": async ({ id, title, url }, context) => {
    // Fields that aren't text are left out, so a change of the title alone doesn't touch the
    // address. An empty title is text and goes through.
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

/**
 * Roots have no parent in the tree, so their parent is given as "0" and their index comes from the
 * root kinds: the mobile root gets index 2. Elsewhere the index is found by identity, so the node
 * must be from the same tree as its parent. The top itself has neither root kind nor parent, and
 * gets index 0 and no parent id.
 */
export function toChromeBookmarkNode(node: BookmarkNode) {
  const { row, parent } = node;
  const rootIndex = row.root_kind ? rootKinds.indexOf(row.root_kind) : 0;
  const parentId = row.root_kind ? topId : parent?.row.id;
  return {
    id: row.id,
    title: row.title ?? "",
    dateAdded: row.date_added,
    /** Its place in its folder. */
    index: parent?.children.indexOf(node) ?? rootIndex,
    ...(parentId && { parentId }),
    ...(row.kind === "item" && row.url && { url: row.url }),
  };
}

/**
 * An empty folder still gets an empty list of children, while a page gets none at all.
 */
function toChromeBookmarkTree(node: BookmarkNode): object {
  const isFolder = node.row.kind === "folder";
  const children = isFolder && { children: node.children.map(toChromeBookmarkTree) };
  return { ...toChromeBookmarkNode(node), ...children };
}

const isItem = ({ row }: BookmarkNode) => row.kind === "item";

/**
 * Leaves out the roots, which have no parent, so neither a search nor the recent ones can return
 * them.
 */
async function listNodes(context: ChromeApiContext): Promise<BookmarkNode[]> {
  return (await readTree(context)).roots.flatMap(withAllBelow).filter(({ parent }) => parent);
}

function readTree({ runtime }: ChromeApiContext): Promise<BookmarkTree> {
  return runtime.bookmarks.readTree();
}

async function find(context: ChromeApiContext, id: unknown): Promise<BookmarkNode[]> {
  const node = nodeOf(await readTree(context), id);
  return node ? [node] : [];
}

/**
 * The top comes first, then the ids of rows, then the numbers of roots. With "2", if no row has
 * that id, index 1 of the root kinds gives the other folder. A text that is no number leads to no
 * root kind.
 */
function nodeOf(tree: BookmarkTree, id: unknown): BookmarkNode | null {
  const wanted = textOf(id) ?? "";
  return wanted === topId
    ? topOf(tree)
    : (tree.find(wanted) ?? tree.root(rootKinds[Number(wanted) - 1]));
}

/** No row stands for it. */
function topOf({ roots }: BookmarkTree): BookmarkNode {
  const nothing = { parent_id: null, root_kind: null, url: null, favicon_url: null };
  const row = {
    ...nothing,
    id: topId,
    kind: "folder" as const,
    title: "",
    position: 0,
    date_added: 0,
  };
  // The roots below it keep their own missing parent, which is why their place is worked out from
  // the root kind.
  return { row, parent: null, children: roots };
}

async function describe(context: ChromeApiContext, id: unknown) {
  const [node] = await find(context, id);
  return node ? toChromeBookmarkNode(node) : null;
}
