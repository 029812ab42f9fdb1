/*
 * Runs changes of drive entries from the tree down to a folder on disk, and compares the rows that
 * the tree shows with what lies in that folder. Each test gets a fresh drive from `openDrive`,
 * whose `shows` waits for a list of rows and whose `folder` is read directly. Changes go through
 * the name field or `tree.changes`; a separate `DriveApi` plays somebody else, since it passes by
 * the tree. To hold, lose or refuse answers, a test wraps the implementation of `request`, so it
 * has to take hold of the former one before replacing it.
 */
import { existsSync, readdirSync } from "node:fs";
import { observable, runInAction } from "mobx";
import { expect, test, vi } from "vitest";
import { openDrive } from "../../../../../tests/helpers/drive-tree.ts";
import { DriveApi } from "../../../ground/api/drive-api.ts";
import { hasUnstoredWork } from "../../../ground/page/unstored-work.ts";
import { replaceMembers } from "../../../testing.ts";
import type { FileContent } from "../../open-file/file-content.ts";
import { unsavedEditsOf } from "../../open-file/unsaved-edits.ts";
import { documentTyping } from "../../previews/document-typing.ts";
import { DriveUploads } from "../uploads/drive-uploads.ts";
import { NameField } from "./name-field.ts";

test("a new file stays in its field until its name will do, whatever else comes into the folder", async () => {
  const { containerId, folder, nameIt, put, shows, tree } = await openDrive();
  tree.nameField.create(containerId, "docs/deep", "file");
  await shows("docs", "deep", "", "plan.md", "a.txt", "b.txt");
  put("docs/deep/other.txt");
  await shows("docs", "deep", "", "other.txt", "plan.md", "a.txt", "b.txt");
  // The third name is taken only since the `put` above, so the check has to know what came into
  // the folder after the field was opened.
  for (const [name, reason] of [
    ["  ", "Name cannot be empty"],
    ["..", "This name cannot be used"],
    ["other.txt", "Name already exists"],
  ] as const) {
    await nameIt(name);
    expect(tree.warning.message).toBe(reason);
    // A refused name leaves the entry in place, and the next round types into the same field.
    expect(tree.nameField.entry).not.toBeNull();
  }
  // The typed text is ` a\b/c ` with one backslash. Trimming takes the outer spaces and both
  // separators become "-", which gives `a-b-c`; a slash left in would make it a path through other
  // folders.
  await nameIt(" a\\b/c ");
  await shows("docs", "deep", "a-b-c", "other.txt", "plan.md", "a.txt", "b.txt");
  expect(existsSync(`${folder}/docs/deep/a-b-c`)).toBe(true);
});

test("nothing waits for a field whose name only has yet to be looked up, or to reach its row", async () => {
  const { containerId, tree } = await openDrive();
  // Nothing is sent, so no row for the new file ever arrives and the field stays in its last
  // state, where it can be looked at.
  const create = vi.spyOn(tree.changes, "create").mockResolvedValue();
  tree.nameField.create(containerId, "docs", "file");
  tree.nameField.update("new.txt");
  expect(tree.nameField.isInSight).toBe(true);
  // Not awaited, so that the next line sees the field before the lookup of the name is over: it
  // has to be out of sight from the call on, not from the answer.
  void tree.nameField.finish();
  expect(tree.nameField.isInSight).toBe(false);
  await vi.waitFor(() => expect(create).toHaveBeenCalled());
  // The entry outlives the call of `create`, as it stands in for the row that is still to come.
  // Being present and being in sight are therefore two different things.
  expect(tree.nameField.entry).not.toBeNull();
  expect(tree.nameField.isInSight).toBe(false);
});

test("a name that is being typed is there on the next page, unless it was given up", async () => {
  const { containerId, runtime, tree } = await openDrive();
  // A second field over the same runtime and tree takes the part of the reloaded page. It knows
  // nothing of the first one except what `init` finds kept.
  const onNextPage = () => {
    const field = new NameField(runtime, tree, "drive");
    field.init();
    field.close();
    return field;
  };
  tree.nameField.create(containerId, "docs", "file");
  tree.nameField.update("half");
  const field = onNextPage();
  expect(field.newEntryIn(containerId, "docs")).toMatchObject({ type: "file" });
  expect(field.value).toBe("half");
  // Given up on the second page, the name must be gone for a third one too, so cancelling has to
  // clear what was kept and not just the field itself.
  field.cancel();
  expect(onNextPage().entry).toBeNull();
});

test("a renamed folder stays open and selected, and what is not saved in it goes along", async () => {
  const { containerId, folder, keyOf, nameIt, runtime, shows, tree } = await openDrive();
  const { currentSpaceId: spaceId } = runtime.space;
  const tab = runtime.panes.work.tabs.openFile(
    "docs/plan.md",
    String(spaceId),
    undefined,
    containerId,
  );
  // The text of a file here is its own path, so this shows that the content has loaded before it
  // is edited.
  await vi.waitFor(() => expect(tab.content.text).toBe("docs/plan.md"), 5000);
  tab.content.setText("more");
  // Of a tab that this page has not shown yet.
  const edits = unsavedEditsOf(runtime);
  // The path is the tail of the key, so the rename of a folder has to rewrite the keys of all that
  // is kept below it, such as `docs/deep/new.txt` to `notes/deep/new.txt`.
  const editKey = (path: string) => `container:${spaceId}:${containerId}:${path}`;
  const edit = { fingerprint: null, start: 0, removeCount: 0, insertText: "kept" };
  edits?.put(editKey("docs/deep/new.txt"), edit);
  const fields = [{ name: "user", place: 0, value: "ada" }];
  // This file is not among the rows of the folder, so what was typed into it can't be found by
  // going through the listed entries.
  documentTyping(runtime, editKey("docs/form.html")).keep(fields);
  const { sidebarPins, work } = runtime.panes;
  // The pin, the recent entry and the closed tab each have to follow the rename, besides the open
  // tab itself.
  sidebarPins.pinConfig(tab.config, tab.title);
  runtime.recents.recordTab(tab);
  runtime.recentlyClosed.recordTabClose(tab.config, "work", 0);
  sidebarPins.tabs.select("drive");
  work.setVisible(true);
  tree.selection.select(keyOf("docs"));
  tree.nameField.rename(keyOf("docs"), "dir");
  await nameIt("notes");
  await shows("notes", "deep", "plan.md", "a.txt", "b.txt");
  // Keys of rows are made from paths, so the selection would point at nothing if `followMoves`
  // didn't exchange the old key for the new one.
  expect(tree.selection.selectedIdsArray).toEqual([keyOf("notes")]);
  expect(tab.content).toMatchObject({ filePath: "notes/plan.md", text: "more", isDirty: true });
  // The rows change before the request is sent, but `followMovedFile` is called after the service
  // has answered, so these places may lag behind the tree.
  await vi.waitFor(() => {
    expect(sidebarPins.isConfigPinned(tab.config)).toBe(true);
    const [closed] = runtime.recentlyClosed.entries;
    expect(closed).toMatchObject({ tabConfig: { filePath: "notes/plan.md" } });
    const [recent] = runtime.recents.spaceTabItems;
    expect(recent).toMatchObject({ title: "plan.md", subtitle: "Files / notes/plan.md" });
  }, 5000);
  expect(edits?.get(editKey("notes/deep/new.txt"))).toEqual(edit);
  expect(documentTyping(runtime, editKey("notes/form.html")).read()).toEqual(fields);
  expect(await tab.content.save(runtime)).toBe(true);
  // Had the save gone to the old path, there would be a `docs` folder here again.
  expect(readdirSync(folder).sort()).toEqual(["a.txt", "b.txt", "notes"]);
});

test("an unsaved text finds its file that was renamed while no page heard of it", async () => {
  const { containerId, folder, runtime } = await openDrive();
  const spaceId = String(runtime.space.currentSpaceId);
  const { tabs } = runtime.panes.work;
  const open = () => tabs.openFile("docs/plan.md", spaceId, undefined, containerId);
  const before = open();
  await vi.waitFor(() => expect(before.content.text).toBe("docs/plan.md"), 5000);
  before.content.setText("more");
  tabs.closeTab(before.id);
  // From here on the page hears of no change, and the rename below passes by `tree.changes`, so
  // nothing on the page can note the new name as it happens.
  runtime.broadcast.unsubscribe();
  const moves = new Map([["docs/plan.md", "docs/done.md"]]);
  await new DriveApi(runtime.api).driveRenameFsEntries(spaceId, containerId, moves);

  // Opened by the old name, the tab must arrive at the new one and bring the unsaved text with it.
  const { content } = open();
  const moved = { filePath: "docs/done.md", text: "more", isDirty: true };
  await vi.waitFor(() => expect(content).toMatchObject(moved), 5000);

  // And while it is open, but without a connection.
  const next = new Map([["docs/done.md", "docs/old.md"]]);
  await new DriveApi(runtime.api).driveRenameFsEntries(spaceId, containerId, next);
  // The second rename was made before this line, so the open file has to catch up on a move that
  // was never broadcast to it.
  runtime.broadcast.subscribe(spaceId);
  await vi.waitFor(() => expect(content.filePath).toBe("docs/old.md"), 5000);
  expect(await content.save(runtime)).toBe(true);
  // One file in place of three names: the save went to the newest one and brought neither
  // `plan.md` nor `done.md` back.
  expect(readdirSync(`${folder}/docs`)).toEqual(["deep", "old.md"]);
});

test("an old name opens the page that had it, but not for words that were begun under it, or once another one was deleted", async () => {
  const { containerId, put, runtime } = await openDrive();
  const spaceId = String(runtime.space.currentSpaceId);
  const api = new DriveApi(runtime.api);
  await api.driveRenameFsEntries(spaceId, containerId, new Map([["a.txt", "c.txt"]]));
  const open = (path: string) => {
    const { content } = runtime.panes.work.tabs.openFile(path, spaceId, undefined, containerId);
    return content;
  };
  const shows = (content: FileContent, expected: Partial<FileContent>) =>
    vi.waitFor(() => expect(content).toMatchObject(expected), 5000);
  // The path is the new one while the text still reads "a.txt", which proves that the moved file
  // was opened and not another one.
  await shows(open("a.txt"), { filePath: "c.txt", text: "a.txt" });

  const edit = { fingerprint: null, start: 0, removeCount: 0, insertText: "begun" };
  const edits = unsavedEditsOf(runtime);
  // With an edit kept under the old name, the same call of `open` must stay at `a.txt`: these
  // words belong to that name and not to the file that moved away from it.
  edits?.put(`container:${spaceId}:${containerId}:a.txt`, edit);
  const begun = open("a.txt");
  await shows(begun, { filePath: "a.txt", text: "begun" });
  begun.discardChanges();

  // Now the old name belongs to a new file, which ends the claim of the earlier move on it.
  put("a.txt");
  begun.refetch();
  await shows(begun, { filePath: "a.txt", text: "a.txt" });
  // The move from `a.txt` to `c.txt` is older than this deletion, so the page must say that the
  // file is gone instead of leading on to `c.txt`.
  await api.driveDeleteFsEntries(spaceId, containerId, ["a.txt"]);
  await shows(begun, { filePath: "a.txt", loadError: "File not found" });
});

test("a folder that somebody else renames stays open, and a name with a dot shows", async () => {
  const { containerId, nameIt, runtime, shows, tree } = await openDrive();
  const spaceId = String(runtime.space.currentSpaceId);
  const moves = new Map([["docs", "notes"]]);
  await new DriveApi(runtime.api).driveRenameFsEntries(spaceId, containerId, moves);
  await shows("notes", "deep", "plan.md", "a.txt", "b.txt");
  tree.nameField.create(containerId, "notes", "file");
  await nameIt(".env");
  await shows("notes", "deep", ".env", "plan.md", "a.txt", "b.txt");
});

test("a name that is being typed goes along with what somebody else moves", async () => {
  const { containerId, folder, keyOf, runtime, shows, tree } = await openDrive();
  const { nameField } = tree;
  const spaceId = String(runtime.space.currentSpaceId);
  const move = (from: string, to: string) =>
    new DriveApi(runtime.api).driveRenameFsEntries(spaceId, containerId, new Map([[from, to]]));
  nameField.create(containerId, "docs", "file");
  nameField.update("new.txt");
  await move("docs", "notes");
  // The row of the field comes right below `notes`, so the unfinished entry has changed its folder
  // along with the others.
  await shows("notes", "", "deep", "plan.md", "a.txt", "b.txt");
  await nameField.finish();
  expect(existsSync(`${folder}/notes/new.txt`)).toBe(true);

  nameField.rename(keyOf("notes/plan.md"), "file");
  nameField.update("mine.md");
  // The field was opened on `plan.md`, which no longer exists when the name is finished. It must
  // then rename `theirs.md`, or the service would be asked for a missing file.
  await move("notes/plan.md", "notes/theirs.md");
  await shows("notes", "deep", "new.txt", "theirs.md", "a.txt", "b.txt");
  await nameField.finish();
  await shows("notes", "deep", "mine.md", "new.txt", "a.txt", "b.txt");
});

test("several files that are deleted come back by one undo", async () => {
  const { folder, keyOf, rowsOf, runtime, shows, tree } = await openDrive();
  const undo = vi.spyOn(runtime.toast, "undo");
  // `outermost` drops `docs/plan.md`, as the walk up from it meets `docs` among the given rows.
  // Two paths are left, hence "2 items" in the toast below.
  await tree.changes.delete(rowsOf("docs", "docs/plan.md", "a.txt"));
  await shows("b.txt");
  // As soon as the service says that it is gone.
  tree.expansion.collapse(keyOf("docs"));
  expect(readdirSync(folder)).toEqual(["b.txt"]);
  expect(undo).toHaveBeenCalledExactlyOnceWith("Moved 2 items to trash", expect.anything());
  undo.mock.calls[0]?.[1]();
  // The rows `deep` and `plan.md` need `docs` to be open, though it was collapsed above. `delete`
  // remembers what was open before it removes the rows, and opens it again after the undo.
  await shows("docs", "deep", "plan.md", "a.txt", "b.txt");
  expect(existsSync(`${folder}/docs/plan.md`)).toBe(true);
});

test("a file whose deletion was answered to nobody can be brought back", async () => {
  const { folder, request, rowsOf, runtime, shows, tree } = await openDrive();
  const undo = vi.spyOn(runtime.toast, "undo");
  const send = request.getMockImplementation() as typeof fetch;
  // The deletion is sent twice and the page reads the second answer, given when the file had
  // already gone. It must still count as trashed, since `delete` offers no undo when nothing is.
  request.mockImplementation(async (url, init) => {
    if (String(url).endsWith("fs/delete")) await send(url, init);
    return send(url, init);
  });
  await tree.changes.delete(rowsOf("a.txt"));
  undo.mock.calls[0]?.[1]();
  await vi.waitFor(() => expect(existsSync(`${folder}/a.txt`)).toBe(true));
  await shows("docs", "deep", "plan.md", "a.txt", "b.txt");
});

test("a service that takes single paths only, and answers nothing, will do for one file", async () => {
  const { containerId, folder, request, rowsOf, runtime, tree } = await openDrive();
  const undo = vi.spyOn(runtime.toast, "undo");
  const send = request.getMockImplementation() as typeof fetch;
  const asked: object[] = [];
  // The status is all that gets through. Without a body no trashed place is named, so what the
  // undo needs has to come from the request itself.
  request.mockImplementation(async (url, init) => {
    if (!/\/fs\/(rename|delete|restore)$/.test(String(url))) return send(url, init);
    asked.push(JSON.parse(String(init?.body)));
    const { status } = await send(url, init);
    return new Response(null, { status });
  });
  await tree.changes.rename(containerId, "a.txt", "c.txt");
  await tree.changes.delete(rowsOf("b.txt"));
  expect(readdirSync(folder).sort()).toEqual(["c.txt", "docs"]);
  undo.mock.calls[0]?.[1]();
  await vi.waitFor(() => expect(existsSync(`${folder}/b.txt`)).toBe(true));
  const place = { containerId, path: "b.txt" };
  // One path is sent by itself and not in a list, and the restoration names the same place as the
  // deletion did.
  expect(asked).toEqual([{ containerId, oldPath: "a.txt", newPath: "c.txt" }, place, place]);
});

test("changes whose answers are lost are made once, and never read as failed", async () => {
  const { containerId, folder, request, rowsOf, runtime, shows, tree } = await openDrive();
  const error = vi.spyOn(runtime.toast, "error");
  const undo = vi.spyOn(runtime.toast, "undo");
  const send = request.getMockImplementation() as typeof fetch;
  const answered = new Set<string>();
  // The service carries out the change before its first answer at each address is lost. The page
  // has to ask again, and the second request meets a change that is already made: neither a second
  // copy nor a failure may come of it.
  request.mockImplementation(async (url, init) => {
    const answer = await send(url, init);
    if (init?.method !== "POST" || answered.has(String(url))) return answer;
    answered.add(String(url));
    throw new TypeError("Failed to fetch");
  });
  await tree.changes.create(containerId, "", "new.txt", "file");
  await tree.changes.rename(containerId, "b.txt", "c.txt");
  const target = { containerId, path: "docs" };
  await tree.uploads.upload([new File(["sent"], "photo.png")], target);
  await tree.changes.delete(rowsOf("a.txt"));
  expect(readdirSync(folder).sort()).toEqual(["c.txt", "docs", "new.txt"]);
  undo.mock.calls[0]?.[1]();
  await shows("docs", "deep", "photo.png", "plan.md", "a.txt", "c.txt", "new.txt");
  // One lost answer each for creating, renaming, uploading, deleting and restoring; a lower number
  // would mean that one of them was not put to the test.
  expect(answered.size).toBe(5);
  expect([error.mock.calls, undo.mock.calls.length]).toEqual([[], 1]);
});

test("who deletes in a connected folder reads that it has only one copy of each file", async () => {
  const { containerId, folder, keyOf, rowsOf, runtime, tree } = await openDrive();
  const undo = vi.spyOn(runtime.toast, "undo");
  const confirm = vi.spyOn(runtime, "confirm").mockResolvedValue(true);
  const rows = rowsOf("a.txt");
  await runtime.db.execute(
    "UPDATE drive_items SET type = 'mount', mount_path = '/home/anna/work' WHERE id = ?",
    [containerId],
  );
  // `connectedFolderText` reads the container from these rows and not from the database, and they
  // follow the update with a delay. Deleting earlier would give the text of an ordinary container,
  // which is none.
  await vi.waitFor(() => expect(runtime.drive.data.activeRawRows[0]?.type).toBe("mount"));
  await tree.commands.delete(rows);
  const text = "is deleted from the folder on the computer too. The trash keeps it for 7 days.";
  expect(confirm.mock.lastCall?.[0].description).toBe(`It ${text}`);
  // The fourth argument is the second sentence of the toast. It says "the computer" because no
  // label is found for this container, and "It" because the count is 1.
  expect(undo.mock.lastCall?.[3]).toBe(`It ${text}`);
  expect(existsSync(`${folder}/a.txt`) || tree.hasRow(keyOf("a.txt"))).toBe(false);
});

test("an undo that the service refuses can be tried again", async () => {
  const { folder, request, rowsOf, runtime, tree } = await openDrive();
  const undo = vi.spyOn(runtime.toast, "undo");
  await tree.changes.delete(rowsOf("a.txt"));
  // Holds for one request, the first undo; the next one reaches the service again.
  request.mockResolvedValueOnce(Response.json({}, { status: 503 }));
  undo.mock.calls[0]?.[1]();
  // `bringBack` turns the failure into an empty answer, so the file counts as left over and
  // `undoDeletion` shows a new toast with an action for just that.
  await vi.waitFor(() => expect(undo).toHaveBeenLastCalledWith("Undo failed", expect.anything()));
  undo.mock.calls[1]?.[1]();
  await vi.waitFor(() => expect(existsSync(`${folder}/a.txt`)).toBe(true));
});

test("while a folder is copied elsewhere, only changes to it wait, and what comes after them", async () => {
  const { containerId, folder, request, rowsOf, shows, tree } = await openDrive();
  const send = request.getMockImplementation() as typeof fetch;
  let finish = (_answer: Response) => {};
  // The copy stays under way until `finish` is called, which gets its real function only when the
  // request goes out.
  request.mockImplementation((url, init) =>
    String(url).includes("/drive/ops/copy")
      ? new Promise((resolve) => (finish = resolve))
      : send(url, init),
  );
  const { changes } = tree;
  // Reads the disk, since the rows show a change before the service has made it.
  const inFolder = () => readdirSync(folder).sort();
  // Made before the copy, so the copy waits for it, although it changes something inside the
  // copied folder.
  const earlier = changes.create(containerId, "docs", "first.txt", "file");
  const copying = changes.transfer("copy", containerId, ["docs"], {
    containerId: crypto.randomUUID(),
    path: "",
  });
  // `a.txt` shares nothing with `docs`, so its deletion goes past the unfinished copy.
  await Promise.all([earlier, changes.delete(rowsOf("a.txt"))]);
  await changes.create(containerId, "", "new", "dir");
  expect(inFolder()).toEqual(["b.txt", "docs", "new"]);
  // The rename waits for the copy, as `docs/plan.md/` begins with `docs/`. `b.txt` has nothing to
  // do with the copy, but its deletion was asked for after the rename and keeps its place behind
  // it.
  const later = [
    changes.rename(containerId, "docs/plan.md", "docs/done.md"),
    changes.delete(rowsOf("b.txt")),
  ];
  // Another container has its own queue, and the same path there is not held up by this copy. If
  // it were, the test would hang here.
  await changes.whenSettled({ containerId: "another", path: "docs" });
  expect(readdirSync(`${folder}/docs`).sort()).toEqual(["deep", "first.txt", "plan.md"]);
  expect(inFolder()).toEqual(["b.txt", "docs", "new"]);
  finish(Response.json({ refused: [] }));
  await Promise.all([copying, ...later]);
  expect(inFolder()).toEqual(["docs", "new"]);
  await shows("docs", "deep", "done.md", "first.txt", "new");
});

test("what the service refuses shows as it was, and a toast tells why", async () => {
  const { keyOf, nameIt, request, rowsOf, runtime, shows, tree } = await openDrive();
  const error = vi.spyOn(runtime.toast, "error");
  const send = request.getMockImplementation() as typeof fetch;
  request.mockImplementation(async (url, init) => {
    const isChange = /fs\/(rename|delete|create)$/.test(String(url));
    return isChange ? Response.json({ error: "No room" }, { status: 507 }) : send(url, init);
  });
  const before = ["docs", "deep", "plan.md", "a.txt", "b.txt"];
  tree.nameField.rename(keyOf("docs"), "dir");
  await nameIt("notes");
  await shows(...before);
  // Both paths go in one request, so one refusal counts for two files. The reason "No room" is
  // left out of the toast, because `delete` adds words for an offline computer alone.
  await tree.changes.delete(rowsOf("a.txt", "docs"));
  await shows(...before);
  tree.nameField.create(tree.items.items[0]?.id ?? "", "", "dir");
  await nameIt("new");
  await shows(...before);
  // Takes precedence over the refusals above for a single request. With one file asked for, the
  // toast says "Delete failed" without a number, followed by the words for the code.
  request.mockResolvedValueOnce(Response.json({ error: "computer_offline" }, { status: 503 }));
  await tree.changes.delete(rowsOf("a.txt"));
  await shows(...before);
  expect(error.mock.calls.flat()).toEqual([
    "Rename failed",
    "2 deletes failed",
    "No room",
    "Delete failed: The computer is offline.",
  ]);
});

test("copies to other storages take turns, and what waits ends with its user", async () => {
  const { containerId, request, runtime, tree } = await openDrive();
  // Observable, so that what waits can notice that the user has changed.
  const session = observable({ ownerId: "anna", user: { id: "anna" } });
  replaceMembers(runtime.session, session);
  const uploads = new DriveUploads(runtime, tree.changes);
  const send = request.getMockImplementation() as typeof fetch;
  const sent: ((answer: Response) => void)[] = [];
  request.mockImplementation((url, init) =>
    String(url).includes("/drive/ops/copy")
      ? new Promise((resolve) => sent.push(resolve))
      : send(url, init),
  );
  const copy = (path: string) =>
    tree.changes.transfer("copy", containerId, [path], {
      containerId: crypto.randomUUID(),
      path: "",
    });
  // Copies sent so far, names of those still waiting, and whether leaving the page would lose
  // something.
  const state = () => [sent.length, uploads.names, hasUnstoredWork()];
  const first = copy("a.txt");
  for (const path of ["b.txt", "docs/plan.md"]) void copy(path);
  // Two copies are under way at once and the third waits for a turn. It exists on this page alone,
  // hence the `true`.
  await vi.waitFor(() => expect(state()).toEqual([2, ["plan.md"], true]));
  sent[0]?.(Response.json({ refused: [] }));
  await first;
  // The end of the first copy lets the third go out. Two are still unanswered, yet nothing counts
  // as unstored, since the service has been asked for both.
  await vi.waitFor(() => expect(state()).toEqual([3, [], false]));

  const last = copy("docs/deep");
  await vi.waitFor(() => expect(state()).toEqual([3, ["deep"], true]));
  // `docs/deep` is still waiting for a turn here. It must end without being sent, and `transfer`
  // then answers with no refusals because the owner is no longer the one who began it.
  runInAction(() => Object.assign(session, { ownerId: "ben", user: { id: "ben" } }));
  // Nobody else reads of it.
  expect(await last).toEqual(new Map());
  // The two unanswered copies of the former user must not take up the turns of the next one, so
  // this goes out at once as the fourth.
  void copy("a.txt");
  await vi.waitFor(() => expect(state()).toEqual([4, [], false]));
});

test("a copy that waits as the service ends the session is told as refused", async () => {
  const { containerId, request, runtime, tree } = await openDrive();
  const session = observable({ ownerId: "anna", user: { id: "anna" } as { id: string } | null });
  replaceMembers(runtime.session, session);
  const uploads = new DriveUploads(runtime, tree.changes);
  const send = request.getMockImplementation() as typeof fetch;
  // Copies are never answered, so the first two keep their turns and the third can't be sent.
  request.mockImplementation((url, init) =>
    String(url).includes("/drive/ops/copy") ? new Promise(() => {}) : send(url, init),
  );
  const copy = (path: string) =>
    tree.changes.transfer("copy", containerId, [path], {
      containerId: crypto.randomUUID(),
      path: "",
    });
  for (const path of ["a.txt", "b.txt"]) void copy(path);
  const last = copy("docs/plan.md");
  await vi.waitFor(() => expect(uploads.names).toEqual(["plan.md"]));
  // With the database reset, `transfer` may be unable to note the refusal in the cache. It ignores
  // that failure, so that the answer still reaches the caller.
  await runtime.db.resetEngine();
  // The user goes but `ownerId` stays "anna", so `transfer` does not take this for a change of
  // owner and reports the waiting path as refused.
  runInAction(() => {
    session.user = null;
  });
  expect([...(await last).keys()]).toEqual(["docs/plan.md"]);
});
