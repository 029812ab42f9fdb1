/*
 * Runs the bookmark calls as one story on a test device: a folder is filled, searched, reordered
 * and removed. Each step builds on what the ones before have left, so their order matters.
 */
import { expect, test } from "vitest";
import { startConversation } from "../../../../../tests/helpers/thread-device.ts";
import { askWith } from "./testing.ts";

interface Node {
  id: string;
  title: string;
  index: number;
  children?: Node[];
}

async function start() {
  const { openDevice } = await startConversation();
  const { runtime } = await openDevice();
  const askAny = askWith({ runtime });
  // Some calls answer with one node and others with a list, and this type lets a test read either.
  const ask = (type: string, payload?: object) =>
    askAny(`bookmarks.${type}`, payload) as Promise<Node & Node[]>;
  const titles = async (type: string, payload?: object) =>
    (await ask(type, payload)).map(({ title }) => title);
  return { ask, titles };
}

test("an extension reads and changes the bookmarks as they are at that moment", async () => {
  const { ask, titles } = await start();
  const tree = await ask("getTree");
  // The third root has index 2 by its place among the root kinds, as no folder row holds it.
  expect(tree).toMatchObject([{ id: "0", children: [{ parentId: "0" }, {}, { index: 2 }] }]);
  const [bar, other] = tree[0]?.children ?? [];
  const folder = await ask("create", { parentId: "1", title: "Shelf" });
  const parentId = folder.id;
  for (const name of ["a", "b", "c"]) {
    await ask("create", { parentId, title: name.toUpperCase(), url: `https://${name}.test/` });
  }
  // Index 0 puts it before A, B and C, which move on to 1, 2 and 3.
  const first = await ask("create", { parentId, url: "https://d.test/", index: 0 });
  expect(first).toMatchObject({ title: "https://d.test/", url: "https://d.test/", index: 0 });
  expect(await titles("getChildren", { id: parentId })).toEqual(["https://d.test/", "A", "B", "C"]);
  expect((await ask("getSubTree", { id: bar?.id }))[0]?.children?.[0]?.children).toHaveLength(4);

  const [found] = await ask("search", { query: "C.TEST" });
  expect(found).toMatchObject({ title: "C", index: 3, parentId });
  expect(await ask("move", { id: found?.id, index: 1 })).toMatchObject({ index: 1 });
  expect(await ask("update", { id: found?.id, title: "See" })).toMatchObject({ title: "See" });
  // The answer keeps the order of the ids asked for and leaves out the unknown one.
  expect(await titles("get", { idOrIdList: [found?.id, "none", first.id] })).toEqual([
    "See",
    "https://d.test/",
  ]);
  expect(await titles("search", { title: "Shelf" })).toEqual(["Shelf"]);
  // An address has to match in full, and this one lacks the slash at its end.
  expect(await titles("search", { url: "https://a.test" })).toEqual([]);
  expect(await titles("getRecent", { numberOfItems: 1 })).toEqual(["https://d.test/"]);

  await expect(ask("remove", { id: parentId })).rejects.toThrow("Can't remove non-empty folder");
  // A page can't hold bookmarks, and the top is no row that could be a parent.
  for (const id of [found?.id, "0"]) {
    await expect(ask("create", { parentId: id })).rejects.toThrow("No parent for bookmark");
  }
  await ask("removeTree", { id: parentId });
  await ask("removeTree", { id: bar?.id });
  expect(await titles("getChildren", { id: bar?.id })).toEqual([]);
  // Without a parent it goes to the second root, not to the bar.
  expect(await ask("create", { title: "New" })).toMatchObject({ parentId: other?.id });
});
