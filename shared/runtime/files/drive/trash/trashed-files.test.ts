/*
 * These tests delete files on a drive, then restore them or delete them for good, and check the
 * rows of the trash, the toasts and the folder on disk. openTrash opens the drive, follows the
 * trash for the length of a test and adds helpers. Rows change after the service answers, so the
 * tests wait with holds. Two of them replace the mocked request, to refuse every call or to hold
 * back one answer.
 */
import { existsSync, readFileSync } from "node:fs";
import { reaction } from "mobx";
import { expect, onTestFinished, test, vi } from "vitest";
import { openDrive } from "../../../../../tests/helpers/drive-tree.ts";

async function openTrash() {
  const drive = await openDrive();
  const { rowsOf, runtime, tree } = drive;
  const { trash } = tree;
  const names = () => trash.rows.map(({ node, subtitle }) => `${subtitle}/${node.name}`);
  // The list is asked for only once it is followed, so follow runs here at once, and the disposer
  // it returns runs when the test ends.
  onTestFinished(trash.files.follow());
  return {
    ...drive,
    trash,
    error: vi.spyOn(runtime.toast, "error"),
    success: vi.spyOn(runtime.toast, "success"),
    deleteFiles: (...paths: string[]) => tree.changes.delete(rowsOf(...paths)),
    holds: (...expected: string[]) => vi.waitFor(() => expect(names()).toEqual(expected), 5000),
  };
}

test("deleted files stand in the trash with their folders, and come back or go for good", async () => {
  const { deleteFiles, folder, holds, keyOf, put, shows, success, trash, tree } = await openTrash();
  await holds();
  await deleteFiles("a.txt", "docs/plan.md");
  await holds("Files/a.txt", "Files/docs/plan.md");
  put("a.txt");
  await shows("docs", "deep", "a.txt", "b.txt");
  // Whether an open folder that is back at once opens again depends on when the tree misses it.
  tree.toggleExpanded(keyOf("docs"));
  await deleteFiles("a.txt", "docs");
  // The later deletions stand first, so slice(2) picks the a.txt and plan.md that went first.
  await holds("Files/docs", "Files/a.txt", "Files/a.txt", "Files/docs/plan.md");

  await trash.restore(trash.rows.slice(2));
  await shows("docs", "a.txt", "b.txt");
  expect(success).toHaveBeenCalledExactlyOnceWith("Restored 2 items");
  expect(readFileSync(`${folder}/docs/plan.md`, "utf8")).toBe("docs/plan.md");
  await trash.deletePermanently(trash.rows);
  expect(trash.rows).toEqual([]);
  // Restoring plan.md made its folder anew, but deep went with the later deletion of docs and must
  // not return with it.
  expect(existsSync(`${folder}/docs/deep`)).toBe(false);
});

test("what the service refuses stays in the trash, and is listed again with the next connection", async () => {
  const { deleteFiles, error, holds, put, request, runtime, success, trash } = await openTrash();
  await deleteFiles("a.txt");
  await holds("Files/a.txt");
  put("a.txt");
  const send = request.getMockImplementation() as typeof fetch;
  request.mockImplementation(async () => Response.json({}, { status: 503 }));
  await trash.restore(trash.rows);
  await trash.deletePermanently(trash.rows);
  expect(error.mock.calls.flat()).toEqual(["Failed to restore", "Failed to permanently delete"]);
  // The refresh after each refused try fails too. That sets hasFailed but leaves the last listing,
  // so the row stays.
  await vi.waitFor(() => expect(trash.files.hasFailed).toBe(true));
  await holds("Files/a.txt");
  request.mockImplementation(send);
  runtime.broadcast.subscribe(String(runtime.space.currentSpaceId));
  await vi.waitFor(() => expect(trash.files.hasFailed).toBe(false));
  await trash.restore(trash.rows);
  // The name a.txt was taken again by put, so the file comes back under another one, which the
  // toast must tell.
  expect(success).toHaveBeenCalledWith('Restored "a 2.txt"');
  await holds();
});

test("what has gone for good stays away when an older list of the trash comes late", async () => {
  const { deleteFiles, holds, request, runtime, trash } = await openTrash();
  await deleteFiles("a.txt");
  await holds("Files/a.txt");
  const send = request.getMockImplementation() as typeof fetch;
  let arrive: (() => void) | undefined;
  request.mockImplementation(async (url, init) => {
    const answer = await send(url, init);
    // The answer is already fetched when it is held, so it still names a.txt. Once arrive is set,
    // later requests pass.
    const isHeld = !arrive && String(url).endsWith("/fs/trash");
    if (isHeld) await new Promise<void>((resolve) => (arrive = resolve));
    return answer;
  });
  runtime.broadcast.subscribe(String(runtime.space.currentSpaceId));
  await vi.waitFor(() => expect(arrive).toBeDefined());
  const shown: string[] = [];
  const names = () => trash.rows.map(({ node }) => node.name).join();
  onTestFinished(reaction(names, (now) => shown.push(now)));
  await trash.deletePermanently(trash.rows);
  arrive?.();
  // Lists load one at a time, so when b.txt shows, the late list has been dealt with.
  await deleteFiles("b.txt");
  await holds("Files/b.txt");
  expect(shown).toEqual(["", "b.txt"]);
});
