/*
 * Drives the rows of an opened drive through dragging and moving, and checks where a drag would
 * land, which rows show afterwards and what the user is told. A drag begins on a row, hovers over
 * another and yields a target, which the tests read before they end the drag and hand to the move
 * command. Failures are staged by replacing the request mock for one kind of URL and passing the
 * rest on to its former implementation. Rows follow the database with a delay, so the tests wait
 * for them before they go on.
 */
import { mkdirSync, readdirSync } from "node:fs";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { openDrive } from "../../../../../tests/helpers/drive-tree.ts";
import { fsNodeKey } from "../node-keys.ts";
import type { DriveFlatRow } from "../tree/drive-row.ts";

// One test fakes the timers. Restoring them here also covers the case that it fails halfway, so
// that the next test does not wait on a clock that stands still.
afterEach(() => {
  vi.useRealTimers();
});

test("a drop lands in the folder below the pointer, and the row of the own folder leads one up", async () => {
  const { containerId, keyOf, tree } = await openDrive();
  // The empty path stands for the row of the container, whose key is the bare container id.
  const rowAt = (path: string) =>
    tree.rows.find(({ key }) => key === (path ? keyOf(path) : containerId)) ?? null;
  // A file over a sibling has no target, since it lies in that folder already: "a.txt" over
  // "b.txt" gives null. "docs/plan.md" over "b.txt" gives the empty path, as it would leave "docs"
  // for the container. A folder gets no target inside itself.
  const cases = [
    // what is dragged, what is below the pointer, and where it would land
    ["a.txt", "docs", "docs"],
    ["a.txt", "docs/plan.md", "docs"],
    ["a.txt", "docs/deep", "docs/deep"],
    ["a.txt", "a.txt", null],
    ["a.txt", "b.txt", null],
    ["docs/plan.md", "docs/deep", "docs/deep"],
    ["docs/plan.md", "docs", ""],
    ["docs/plan.md", "docs/plan.md", null],
    ["docs/deep", "docs/plan.md", null],
    ["docs/plan.md", "b.txt", ""],
    ["docs", "docs/deep", null],
    ["docs", "docs/plan.md", null],
  ] as const;
  for (const [dragged, below, expected] of cases) {
    const row = rowAt(dragged);
    if (row) tree.dragging.begin(row);
    tree.dragging.hover(rowAt(below));
    const target = expected === null ? null : rowAt(expected);
    // The target has to be the very row object of the tree, not an equal copy.
    expect(tree.dragging.target, `${dragged} over ${below}`).toBe(target);
    tree.dragging.end();
  }
});

test("a pinned folder moves into no other one by a slip, and can still be deleted", async () => {
  const { runtime, shows, tree } = await openDrive();
  for (const name of ["Ideas", "Plans"]) {
    await runtime.db.execute(
      `INSERT INTO drive_items (id, space_id, name, path, parent_path, type)
       VALUES (?, ?, ?, ?, '', 'folder')`,
      [name, runtime.space.currentSpaceId, name, name],
    );
  }
  await shows("docs", "deep", "plan.md", "a.txt", "b.txt", "Ideas", "Plans");
  const { dragging } = tree;
  // The rows were inserted with their name as id, so the name also serves as the key.
  const rowOf = (name: string) => tree.allRows.find(({ key }) => key === name) as DriveFlatRow;
  const targets = () => {
    // Both answers are taken while the drag lasts. The same drag runs before and after the
    // pinning, so a change in the first answer comes from the pin alone.
    dragging.begin(rowOf("Plans"));
    const isTaken = dragging.hover(rowOf("Ideas"));
    const { trashZone } = dragging;
    dragging.end();
    return [isTaken, trashZone];
  };
  expect(targets()).toEqual([true, "trash"]);
  vi.spyOn(tree, "isPinned").mockImplementation((id) => id === "Plans");
  expect(targets()).toEqual([false, "trash"]);
});

test("rows are dragged into the trash and out again, also onto a folder that they never lay in", async () => {
  const { rowsOf, runtime, shows, tree } = await openDrive();
  const { commands, dragging, trash } = tree;
  // What follow returns is run when the test finishes, whether it passes or fails.
  onTestFinished(trash.files.follow());
  await runtime.db.execute(
    `INSERT INTO drive_items (id, space_id, name, path, parent_path, type)
     VALUES ('plans', ?, 'Plans', 'Plans', '', 'folder')`,
    [runtime.space.currentSpaceId],
  );
  await shows("docs", "deep", "plan.md", "a.txt", "b.txt", "Plans");
  const plans = tree.rows.find(({ key }) => key === "plans") ?? null;
  // The dragged rows and the target are read before the drag ends. Without a target no command
  // runs, which is how a drop that should do nothing passes through here.
  const drop = async (row: DriveFlatRow | null | undefined, hover: () => unknown) => {
    if (row) dragging.begin(row);
    hover();
    const { draggedRows, target } = dragging;
    if (target) await commands.moveInto(draggedRows, target);
    dragging.end();
  };
  await drop(rowsOf("a.txt")[0], () => dragging.hoverTrashZone());
  await shows("docs", "deep", "plan.md", "b.txt", "Plans");
  // The row in the trash may come later than the command returns, so this repeats until there is
  // exactly one.
  const [deleted] = await vi.waitFor(() => {
    expect(trash.rows).toHaveLength(1);
    return trash.rows;
  });
  // It lies there already.
  await drop(deleted, () => dragging.hover(null, trash.base));
  expect(trash.rows).toHaveLength(1);
  await drop(deleted, () => dragging.hover(plans));
  await shows("docs", "deep", "plan.md", "a.txt", "b.txt", "Plans");
  await drop(plans, () => dragging.hover(null, trash.base));
  await shows("docs", "deep", "plan.md", "a.txt", "b.txt");
});

test("a folder opens once a drag rests on it, and stays open only for a drop in it", async () => {
  const { keyOf, rowsOf, shows, tree } = await openDrive();
  const [docs, file] = rowsOf("docs", "a.txt");
  // The folder starts out open, so this closes it, and its two children vanish from the list
  // below.
  tree.toggleExpanded(keyOf("docs"));
  await shows("docs", "a.txt", "b.txt");
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  // Hovers over the folder again before the time passes, as a pointer that stays there keeps
  // reporting.
  const rest = (ms: number) => {
    tree.dragging.hover(rowsOf("docs")[0] ?? null);
    vi.advanceTimersByTime(ms);
    return tree.isExpanded(keyOf("docs"));
  };
  if (!docs || !file) throw new Error("The rows are missing");
  tree.dragging.begin(file);
  expect(rest(500)).toBe(false);
  // Hovering again over the same row does not start the wait anew: 500 ms were too short, and 500
  // more open it.
  expect(rest(500)).toBe(true);
  // The drag leaves before it ends, so the folder that it opened closes again.
  tree.dragging.leave();
  tree.dragging.end();
  expect(tree.isExpanded(keyOf("docs"))).toBe(false);
  tree.dragging.begin(file);
  tree.dragging.hover(file);
  expect(rest(500)).toBe(false);
  // Going back to the file starts the wait anew. The 500 ms before it no longer count, so the next
  // 500 are too few, and only 300 more, 800 in all, open the folder.
  tree.dragging.hover(file);
  expect(rest(500)).toBe(false);
  expect(rest(300)).toBe(true);
  // This time the drag ends while it is still over the folder, which therefore stays open.
  tree.dragging.end();
  expect(tree.isExpanded(keyOf("docs"))).toBe(true);
});

test("what the service knows of a name that this page does not is told, and all others move", async () => {
  const { folder, request, rowsOf, runtime, shows, tree } = await openDrive();
  const error = vi.spyOn(runtime.toast, "error");
  // Kept before the mock is replaced, as the new implementation would otherwise call itself.
  const send = request.getMockImplementation() as typeof fetch;
  // The page hears of nothing while it asks.
  request.mockImplementation(async (url, init) => {
    // Just before the rename goes out, a folder named "a.txt" appears on the disk at the
    // destination, so the clash is there for the service but not yet in the rows.
    if (String(url).endsWith("/fs/rename"))
      mkdirSync(`${folder}/docs/deep/a.txt`, { recursive: true });
    return send(url, init);
  });
  // The rows come in the order asked for: the first is the target, the others are moved.
  const [target, ...rows] = rowsOf("docs/deep", "docs/plan.md", "a.txt", "b.txt");
  if (target) await tree.commands.moveInto(rows, target);
  // Flattening the calls also proves that there was one message with one argument, so the files
  // that did move cause none.
  expect(error.mock.calls.flat()).toEqual(['"a.txt" already exists in this location']);
  expect(readdirSync(folder).sort()).toEqual(["a.txt", "docs"]);
  // The first "a.txt" is the folder made in "docs/deep", the last one the file that stayed behind.
  await shows("docs", "deep", "a.txt", "b.txt", "plan.md", "a.txt");
});

test("files that the service leaves where they are are told with its reason in words", async () => {
  const { request, rowsOf, runtime, tree } = await openDrive();
  const error = vi.spyOn(runtime.toast, "error");
  const send = request.getMockImplementation() as typeof fetch;
  request.mockImplementation(async (url, init) => {
    // Each pair holds a path and a failure code. The answer itself succeeds, so the reasons have
    // to be read from its body.
    const refused = ["a.txt", "b.txt"].map((path) => [path, "computer_offline"]);
    return String(url).endsWith("/fs/rename") ? Response.json({ refused }) : send(url, init);
  });
  const [target, ...rows] = rowsOf("docs", "a.txt", "b.txt");
  if (target) await tree.commands.moveInto(rows, target);
  // Two files with the same reason share one message.
  expect(error).toHaveBeenCalledExactlyOnceWith('"a.txt", "b.txt": The computer is offline.');
});

test("a copy that the service refuses in the end says so until it is read", async () => {
  const { request, rowsOf, runtime, tree } = await openDrive();
  await runtime.db.execute(
    `INSERT INTO drive_items (id, space_id, name, path, parent_path, type)
     VALUES ('other', ?, 'Other', 'Other', '', 'storage')`,
    [runtime.space.currentSpaceId],
  );
  const send = request.getMockImplementation() as typeof fetch;
  request.mockImplementation(async (url, init) =>
    String(url).includes("/drive/ops/copy")
      ? Response.json({ error: "computer_offline" }, { status: 503 })
      : send(url, init),
  );
  // Answers the question between copying and moving in place of the user, so that the command goes
  // on to the copy request.
  vi.spyOn(tree.dropQuestion, "ask").mockResolvedValue("copy");
  const other = () => tree.rows.find(({ key }) => key === "other");
  await vi.waitFor(() => expect(other()).toBeDefined());
  await tree.commands.moveInto(rowsOf("a.txt"), other() as DriveFlatRow);
  const word = { message: '"a.txt": The computer is offline.', duration: Infinity };
  // Matching against an array also checks its length, so there is no second message.
  expect(runtime.toast.messages).toMatchObject([word]);
});

test("a file that is dropped on a folder of the drive itself stays, and is told why", async () => {
  const { rowsOf, runtime, tree } = await openDrive();
  const error = vi.spyOn(runtime.toast, "error");
  await runtime.db.execute(
    `INSERT INTO drive_items (id, space_id, name, path, parent_path, type)
     VALUES ('plans', ?, 'Plans', 'Plans', '', 'folder')`,
    [runtime.space.currentSpaceId],
  );
  // The folder was written straight to the database, and its row has to arrive before anything can
  // hover over it.
  await vi.waitFor(() => expect(tree.rows.some(({ key }) => key === "plans")).toBe(true));
  const [file] = rowsOf("a.txt");
  if (file) tree.dragging.begin(file);
  tree.dragging.hover(tree.rows.find(({ key }) => key === "plans") ?? null);
  const { draggedRows, target } = tree.dragging;
  if (target) await tree.commands.moveInto(draggedRows, target);
  expect(error.mock.calls.flat()).toEqual([expect.stringContaining(`"Plans" can't hold files`)]);
  expect(rowsOf("a.txt")).toHaveLength(1);
});

test("what is copied to another storage shows there at once, as being on its way", async () => {
  const { containerId, keyOf, request, rowsOf, runtime, tree } = await openDrive();
  const storageId = crypto.randomUUID();
  await runtime.db.execute(
    `INSERT INTO drive_items (id, space_id, name, path, parent_path, type)
     VALUES (?, ?, 'Other', 'Other', '', 'storage')`,
    [storageId, runtime.space.currentSpaceId],
  );
  const send = request.getMockImplementation() as typeof fetch;
  // Replaced by the resolver of the copy request once that is sent. Until it is called the copy
  // stays under way, and the state in between can be checked.
  let finish = (_answer: Response) => {};
  request.mockImplementation(async (url, init) => {
    if (String(url).includes("/drive/ops/copy"))
      return new Promise((resolve) => (finish = resolve));
    // The other storage lists nothing, so a row for "docs" in it can only come from the copy under
    // way.
    if (String(url).includes(storageId)) return Response.json({ entries: [], hasMore: false });
    return send(url, init);
  });
  const rowOf = (key: string) => tree.rows.find((row) => row.key === key);
  await vi.waitFor(() => expect(rowOf(storageId)).toBeDefined());
  // Not awaited yet, because it cannot settle before the answer is given further down.
  const copying = tree.changes.transfer("copy", containerId, ["docs"], {
    containerId: storageId,
    path: "",
  });
  tree.toggleExpanded(storageId);
  const copied = fsNodeKey(storageId, "docs");
  await vi.waitFor(() => expect(rowOf(copied)).toBeDefined());
  const isOnItsWay = (key: string) => tree.uploads.isUploadingTo({ key, isExpanded: false });
  // Only the destination counts as being on its way, not the folder that is copied from.
  expect([isOnItsWay(copied), isOnItsWay(keyOf("docs"))]).toEqual([true, false]);
  expect(rowsOf("docs")).toHaveLength(1);
  // An empty list of refusals means that everything was copied, and the mark has to be gone once
  // the transfer settles.
  finish(Response.json({ refused: [] }));
  await copying;
  expect(isOnItsWay(copied)).toBe(false);
});
