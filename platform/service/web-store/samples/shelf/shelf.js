/**
 * Keeps the shelf as a bookmark folder named "Shelf" in the first folder of the bookmark tree, so
 * the browser stores it and there is no second copy to keep in step. A bookmark of that name has
 * an address and is not taken for the folder.
 */
const isShelf = ({ title, url }) => title === "Shelf" && !url;

async function bookmarksBar() {
  const [root] = await chrome.bookmarks.getTree();
  const [bar] = root.children;
  return bar;
}

export async function keptPages(search = "") {
  const shelf = (await bookmarksBar()).children.find(isShelf);
  const words = search.toLowerCase().split(/\s+/);
  return (shelf?.children ?? []).filter(({ title, url }) => {
    const text = `${title} ${url}`.toLowerCase();
    // Folders inside the shelf have no address and drop out. Each word may be in the title or in
    // the address, in any order.
    return url && words.every((word) => text.includes(word));
  });
}

export async function putOnShelf({ title, url }) {
  const bar = await bookmarksBar();
  const shelf =
    bar.children.find(isShelf) ??
    (await chrome.bookmarks.create({ parentId: bar.id, title: "Shelf" }));
  // A folder that was just created comes without `children`.
  if (shelf.children?.some((kept) => kept.url === url)) return;
  await chrome.bookmarks.create({ parentId: shelf.id, title: title || url, url });
}

export function onShelfChanged(listener) {
  const { onChanged, onCreated, onMoved, onRemoved } = chrome.bookmarks;
  for (const event of [onChanged, onCreated, onMoved, onRemoved]) event.addListener(listener);
}
