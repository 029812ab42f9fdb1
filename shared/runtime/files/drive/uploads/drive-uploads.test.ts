/*
 * Runs uploads against a service whose files lie in a folder on disk, and compares what is there
 * with what the user is told and what the tree shows. Many tests wrap the mocked fetch and pass
 * requests on through `send`, so they can fail, delay or count them; a FormData body marks those
 * that carry a file. Where folders are renamed or deleted on the way, the uploads are those of a
 * whole tree, since its changes must reach them.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { autorun, observable, runInAction } from "mobx";
import { expect, test, vi } from "vitest";
import { openFiles } from "../../../../../tests/helpers/drive-files.ts";
import { openDrive } from "../../../../../tests/helpers/drive-tree.ts";
import { DriveApi } from "../../../ground/api/drive-api.ts";
import { replaceMembers } from "../../../testing.ts";
import { TransferTurns } from "../changes/transfer-turns.ts";
import { fsNodeKey } from "../node-keys.ts";
import { DriveUploads } from "./drive-uploads.ts";

/**
 * No upload that is given this waits for a rename or a deletion: `whenSettled` resolves at once
 * and nothing is arriving.
 */
const noChanges = { arriving: [], turns: new TransferTurns(), whenSettled: async () => {} };

test("what can't arrive is named, replaces nothing, and keeps no other file back", async () => {
  const { containerId, folder, put, request, runtime, shown } = await openFiles();
  mkdirSync(`${folder}/docs`);
  put("docs/old.txt", "docs/unlisted.txt");
  await runtime.fs.loadDirectory(containerId, "docs");
  // Written after "docs" was loaded, so the name is taken on disk though that listing came without
  // it.
  put("docs/later.txt");
  const toast = vi.spyOn(runtime.toast, "custom");
  const send = request.getMockImplementation() as typeof fetch;
  let isFull = true;
  request.mockImplementation(async (url, init) => {
    const file = init?.body instanceof FormData && init.body.get("file");
    return isFull && file instanceof File && file.name === "large.bin"
      ? Response.json({ error: "The disk is full" }, { status: 500 })
      : send(url, init);
  });
  const uploads = new DriveUploads(runtime, noChanges);
  const marked: string[] = [];
  // Runs again whenever what it read changes, and notes each name that is on its way at that
  // moment. It has to start before the uploads do.
  const stop = autorun(() => {
    for (const name of ["a.txt", "old.txt"]) {
      const key = fsNodeKey(containerId, `docs/${name}`);
      if (uploads.isUploadingTo({ key, isExpanded: false })) marked.push(name);
    }
  });

  const names = ["a.txt", "old.txt", "large.bin", "later.txt", "album/deep/b.txt"];
  const files = names.map((name) => new File(["new"], name));
  // Both uploads start together. The first counts nine things: five files, three empty folders and
  // one file that couldn't be read. Its "old.txt" comes once as a file and once as a folder, and
  // both must fail.
  await Promise.all([
    uploads.upload(
      files,
      { containerId, path: "docs" },
      {
        emptyFolders: ["album/deep", "album/empty/inner", "old.txt"],
        unreadable: ["album/locked.txt"],
      },
    ),
    uploads.upload([new File(["new"], "old.txt")], { containerId, path: "docs" }),
  ]);
  stop();

  const toasts = toast.mock.calls.flat();
  // Four of nine arrive: "a.txt", "album/deep/b.txt" and the folders "album/deep" and
  // "album/empty/inner". The three taken names are "later.txt" and "old.txt" twice. The upload of
  // a single file names it in the message instead of counting.
  expect(toasts.map(({ message, description }) => [message, description])).toEqual([
    [
      '"old.txt" already exists in this location',
      "1 name is taken, maybe by another file. A new folder takes yours.",
    ],
    [
      "Uploaded 4/9 files. Failed: album/locked.txt, old.txt, large.bin, later.txt, old.txt",
      "3 names are taken, maybe by other files. A new folder takes yours.\nThe disk is full",
    ],
  ]);
  isFull = false;
  // "Retry" is still there in the next space.
  const space = vi.spyOn(runtime.space, "currentSpaceId", "get").mockReturnValue("next");
  // The other space is current only during the click, yet the file has to land in the folder it
  // was first meant for.
  toasts[1]?.actions?.[0]?.onClick?.();
  space.mockRestore();
  await vi.waitFor(() => expect(existsSync(`${folder}/docs/large.bin`)).toBe(true));
  // "old.txt" is never shown as on its way, since its name was known to be taken. A single "a.txt"
  // also means that the autorun didn't run twice while that file was under way.
  expect(marked).toEqual(["a.txt"]);
  // The file is there before the page has heard so.
  await vi.waitFor(() => expect(uploads.isUploading).toBe(false));
  // `put` writes a file's own path into it and the uploads write "new", so the text tells whether
  // a file was replaced.
  expect(readFileSync(`${folder}/docs/old.txt`, "utf8")).toBe("docs/old.txt");
  expect(readFileSync(`${folder}/docs/album/deep/b.txt`, "utf8")).toBe("new");
  expect(readdirSync(`${folder}/docs/album/empty`)).toEqual(["inner"]);
  // So a search finds it.
  await vi.waitFor(async () => expect(await shown("docs/album/deep")).toEqual(["b.txt"]));
  await runtime.fs.loadDirectory(containerId, "docs");
  // Sorted on both sides, because the tree puts directories first and the disk doesn't.
  expect((await shown("docs")).sort()).toEqual(readdirSync(`${folder}/docs`).sort());
});

test("files arrive where others of their names were deleted while this device slept", async () => {
  const { containerId, folder, put, runtime } = await openFiles();
  mkdirSync(`${folder}/scans/may`, { recursive: true });
  const names = ["1.pdf", "2.pdf", "may/3.pdf", "kept.pdf"];
  put(...names.map((name) => `scans/${name}`));
  for (const path of ["scans", "scans/may"]) await runtime.fs.loadDirectory(containerId, path);
  // From here on the page hears of no change, so its listings still have the names that are
  // deleted next.
  runtime.broadcast.unsubscribe();
  for (const name of ["1.pdf", "2.pdf", "may"])
    rmSync(`${folder}/scans/${name}`, { recursive: true });
  const toast = vi.spyOn(runtime.toast, "custom");

  const uploads = new DriveUploads(runtime, noChanges);
  const files = names.map((name) => new File(["new"], name));
  await uploads.upload(files, { containerId, path: "scans" });
  const texts = names.map((name) => readFileSync(`${folder}/scans/${name}`, "utf8"));
  // The listing alone must not decide: three names in it are free again, and "may" has to be made
  // anew. Only "kept.pdf" is really there and keeps its text.
  expect(texts).toEqual(["new", "new", "new", "scans/kept.pdf"]);
  const left = { message: "Uploaded 3/4 files. Failed: kept.pdf", duration: Infinity };
  expect(toast.mock.calls).toEqual([[expect.objectContaining(left)]]);
});

test("of the files that are there already only the first is sent in vain", async () => {
  const { containerId, folder, put, request, runtime } = await openFiles();
  mkdirSync(`${folder}/photos`);
  // More than a page of a listing has.
  const names = Array.from({ length: 1010 }, (_, index) => `${index + 1000}.jpg`);
  put(...names.map((name) => `photos/${name}`));
  const uploads = new DriveUploads(runtime, noChanges);
  // The last five are "2005.jpg" to "2009.jpg", at the far end of the listing.
  const files = [...names.slice(-5), "new.jpg"].map((name) => new File([""], `photos/${name}`));
  await uploads.upload(files, { containerId, path: "" });
  // One request is for the first taken name and one for "new.jpg". The failure of the first is
  // enough to spare the other four.
  expect(request.mock.calls.filter(([, init]) => init?.body instanceof FormData)).toHaveLength(2);
  expect(existsSync(`${folder}/photos/new.jpg`)).toBe(true);
});

test("a file that has gone with its stick is not sent, and the failure says so", async () => {
  const { containerId, folder, request, runtime } = await openFiles();
  const toast = vi.spyOn(runtime.toast, "custom");
  const file = new File(["new"], "gone.jpg");
  const failure = new DOMException("", "NotReadableError");
  // Fails on the first read, as a browser does when the file behind a File object is gone.
  file.stream = () => new ReadableStream({ start: (stream) => stream.error(failure) });
  const uploads = new DriveUploads(runtime, noChanges);
  await uploads.upload([file, new File(["new"], "there.jpg")], { containerId, path: "" });
  expect(toast.mock.lastCall?.[0]).toMatchObject({
    message: "Uploaded 1/2 files. Failed: gone.jpg",
    description: "This file can no longer be read.",
    // A file of this name that fails for another folder leaves it its "Retry".
    isOwnOffer: true,
  });
  // The one request is that of "there.jpg": the unreadable file is found out before anything is
  // sent, and doesn't stop the next.
  expect(request.mock.calls.filter(([, init]) => init?.body instanceof FormData)).toHaveLength(1);
  expect(readdirSync(folder)).toContain("there.jpg");
});

test.each([
  { who: "nobody, as the service has ended the session", next: null, shown: 1 },
  { who: "somebody else", next: "ben", shown: 0 },
])("no file goes out in the name of $who", async ({ next, shown }) => {
  const { containerId, request, runtime } = await openFiles();
  // `ownerId` and `user` are apart because a session that has ended leaves its owner: `user` is
  // null while `ownerId` stays "anna".
  const session = observable({ ownerId: "anna", user: { id: "anna" } as { id: string } | null });
  replaceMembers(runtime.session, session);
  const uploads = new DriveUploads(runtime, noChanges);
  const file = new File(["new"], "b.txt");
  // Bound to the file, as the platform's `stream` throws when it is called without one.
  const read = file.stream.bind(file);
  // The last wait before the request.
  file.stream = () => {
    runInAction(() => {
      session.user = next ? { id: next } : null;
      session.ownerId = next ?? "anna";
    });
    return read();
  };
  const files = [new File(["new"], "a.txt"), file, new File(["new"], "c.txt")];
  await uploads.upload(files, { containerId, path: "" });
  // Only "a.txt" went out. The session changes while "b.txt" is read, so neither that one nor
  // "c.txt" may follow.
  expect(request.mock.calls.filter(([, init]) => init?.body instanceof FormData)).toHaveLength(1);
  expect(uploads.names).toEqual([]);
  const messages = () => runtime.toast.messages.map(({ message }) => message);
  // Anna still sees her failure after her session has ended; with `shown` 0 the slice is empty,
  // and Ben sees nothing of hers.
  expect(messages()).toEqual(["Uploaded 1/3 files. Failed: b.txt, c.txt"].slice(0, shown));
  runInAction(() => {
    session.ownerId = "ben";
  });
  // As soon as the owner is another, the message that was still up goes too.
  expect(messages()).toEqual([]);
});

test("a file waits for one of those that others have sent before, not for all", async () => {
  const { containerId, request, runtime } = await openFiles();
  const sent: unknown[] = [];
  const send = request.getMockImplementation() as typeof fetch;
  request.mockImplementation(async (url, init) => {
    if (init?.body instanceof FormData) sent.push((init.body.get("file") as File).name);
    return send(url, init);
  });
  const uploads = new DriveUploads(runtime, noChanges);
  const upload = (...names: string[]) =>
    uploads.upload(
      names.map((name) => new File(["new"], name)),
      { containerId, path: "" },
    );
  await Promise.all([upload("1.jpg", "2.jpg", "3.jpg"), upload("map.png")]);
  // The two uploads take turns: "map.png" waits for "1.jpg" alone, and the rest of the first
  // upload comes after it.
  expect(sent).toEqual(["1.jpg", "map.png", "2.jpg", "3.jpg"]);
});

test("a file on its way shows in a folder that is listed meanwhile", async () => {
  const { containerId, folder, put, request, runtime, shown } = await openFiles();
  mkdirSync(`${folder}/docs`);
  put("docs/old.txt");
  const send = request.getMockImplementation() as typeof fetch;
  const seen: string[][] = [];
  request.mockImplementation(async (url, init) => {
    if (init?.body instanceof FormData) {
      // Lists the folder while the request is held back, so the service can't have the file yet
      // and the row must come from the upload itself.
      await runtime.fs.loadDirectory(containerId, "docs");
      seen.push(await shown("docs"));
    }
    return send(url, init);
  });
  const uploads = new DriveUploads(runtime, noChanges);
  await uploads.upload([new File(["new"], "new.txt")], { containerId, path: "docs" });
  expect(seen).toEqual([["new.txt", "old.txt"]]);
});

test("files go along with a folder that is renamed or deleted before they arrive", async () => {
  const { containerId, folder, keyOf, request, rowsOf, runtime, shows, tree } = await openDrive();
  const toast = vi.spyOn(runtime.toast, "custom");
  const undo = vi.spyOn(runtime.toast, "undo");
  const send = request.getMockImplementation() as typeof fetch;
  /** What is done while the service waits for a file. */
  const meanwhile: Record<string, () => Promise<void>> = {
    "a.txt": () => tree.changes.rename(containerId, "docs", "notes"),
    "c.txt": () => tree.changes.rename(containerId, "notes/album", "notes/photos"),
    "e.txt": () => tree.changes.delete(rowsOf("notes")),
  };
  request.mockImplementation(async (url, init) => {
    const file = init?.body instanceof FormData && init.body.get("file");
    if (file instanceof File) {
      const change = meanwhile[file.name.slice(-5)];
      delete meanwhile[file.name.slice(-5)];
      await change?.();
    }
    return send(url, init);
  });
  const files = (...names: string[]) => names.map((name) => new File(["new"], name));

  const target = { containerId, path: "docs" };
  await tree.uploads.upload(files("a.txt", "album/b.txt", "album/c.txt", "album/d.txt"), target);
  // The first "a.txt" is the one uploaded into "notes", the second has always stood at the top.
  // "photos" is closed, so its files have no rows.
  await shows("notes", "deep", "photos", "a.txt", "plan.md", "a.txt", "b.txt");
  expect(toast).not.toHaveBeenCalled();
  // The folder is renamed while "c.txt" waits: "b.txt" moves along with it, and "c.txt" and
  // "d.txt" must find the new name.
  expect(readdirSync(`${folder}/notes/photos`)).toEqual(["b.txt", "c.txt", "d.txt"]);
  // A file sent to an old path could bring that folder back, so both old names must be gone.
  expect(existsSync(`${folder}/docs`) || existsSync(`${folder}/notes/album`)).toBe(false);

  await tree.uploads.upload(files("e.txt", "f.txt"), { containerId, path: "notes" });
  const failed = { message: "Uploaded 0/2 files. Failed: e.txt, f.txt", description: undefined };
  expect(toast).toHaveBeenLastCalledWith(expect.objectContaining(failed));
  // The deletion comes while "e.txt" waits, and neither file may make "notes" anew.
  expect(readdirSync(folder)).toEqual(["a.txt", "b.txt"]);
  undo.mock.lastCall?.[1]();
  await vi.waitFor(() => expect(readdirSync(folder)).toEqual(["a.txt", "b.txt", "notes"]));
  await vi.waitFor(() => expect(tree.isExpanded(keyOf("notes"))).toBe(true));
  // The first action of the last error is its "Retry". It works only now that undoing has brought
  // the folder back.
  toast.mock.calls.findLast(([{ type }]) => type === "error")?.[0].actions?.[0]?.onClick?.();
  const there = () => expect(readdirSync(`${folder}/notes`)).toContain("f.txt");
  await vi.waitFor(there, 5000);
  await vi.waitFor(() => expect(tree.uploads.isUploading).toBe(false));
});

test("a second try goes on in a folder that others have renamed, be it unheard", async () => {
  const { containerId, folder, request, runtime, tree } = await openDrive();
  const spaceId = String(runtime.space.currentSpaceId);
  const toast = vi.spyOn(runtime.toast, "custom");
  const follow = vi.spyOn(tree.uploads, "follow");
  const send = request.getMockImplementation() as typeof fetch;
  // Goes straight to the service, past the tree's own changes, so the tree learns of it only by
  // broadcast, as if another device had done it.
  const rename = (from: string, to: string) =>
    new DriveApi(runtime.api).driveRenameFsEntries(spaceId, containerId, new Map([[from, to]]));
  /** What happens as a file goes out for the first time. Answers whether the service fails. */
  const meanwhile: Record<string, () => Promise<boolean>> = {
    "2.jpg": async () => {
      // This rename is heard: the wait ends once the uploads have been told to follow it. Then the
      // request fails, so "2.jpg" is left for the second try.
      await rename("docs/album", "docs/photos");
      await vi.waitFor(() => expect(follow).toHaveBeenCalled(), 5000);
      return true;
    },
    "4.jpg": async () => {
      // This one goes unheard, so "4.jpg" is sent on to a path that is no longer there.
      runtime.broadcast.unsubscribe();
      await rename("docs/photos", "docs/summer");
      return false;
    },
  };
  let isAsked = false;
  request.mockImplementation(async (url, init) => {
    const file = init?.body instanceof FormData ? (init.body.get("file") as File).name : "";
    const change = meanwhile[file.slice(-5)];
    delete meanwhile[file.slice(-5)];
    // Only the first request for "fs/moved" is lost; later ones get through. One such failure must
    // not keep the files from their folder for good.
    const isLost = !isAsked && String(url).includes("fs/moved");
    isAsked ||= isLost;
    if (isLost || (await change?.())) return Response.json({}, { status: 503 });
    return send(url, init);
  });

  const names = ["1.jpg", "2.jpg", "3.jpg", "4.jpg"];
  const files = names.map((name) => new File(["new"], `album/${name}`));
  await tree.uploads.upload(files, { containerId, path: "docs" });
  const { message, actions } = toast.mock.lastCall?.[0] ?? {};
  // The failed files are named as the user chose them, under "album", though the folder has had
  // two other names since.
  expect(message).toBe("Uploaded 2/4 files. Failed: album/2.jpg, album/4.jpg");
  actions?.[0]?.onClick?.();
  await vi.waitFor(() => expect(readdirSync(`${folder}/docs/summer`)).toEqual(names), 5000);
  await vi.waitFor(() => expect(tree.uploads.isUploading).toBe(false));
  // Neither "album" nor "photos" was made again beside "summer".
  expect(readdirSync(`${folder}/docs`)).toEqual(["deep", "plan.md", "summer"]);
  expect(toast).toHaveBeenCalledOnce();
});

test("a second try also has the files whose folder was in the trash for a while", async () => {
  const { containerId, folder, request, rowsOf, runtime, tree } = await openDrive();
  const toast = vi.spyOn(runtime.toast, "custom");
  const undo = vi.spyOn(runtime.toast, "undo");
  const send = request.getMockImplementation() as typeof fetch;
  let count = 0;
  request.mockImplementation(async (url, init) => {
    // Only requests with a file are counted. The first fails at the service, the second finds its
    // folder in the trash, and those of the second try, from three on, pass unhindered.
    const number = init?.body instanceof FormData ? ++count : 0;
    if (number === 1) return Response.json({}, { status: 503 });
    if (number === 2) await tree.changes.delete(rowsOf("docs"));
    return send(url, init);
  });
  const names = ["1.jpg", "2.jpg", "3.jpg"];
  const files = names.map((name) => new File(["new"], name));
  await tree.uploads.upload(files, { containerId, path: "docs" });
  // "3.jpg" was never sent, as its folder was gone by then.
  expect(count).toBe(2);
  undo.mock.lastCall?.[1]();
  await vi.waitFor(() => expect(existsSync(`${folder}/docs`)).toBe(true));
  const failed = toast.mock.calls.flat().find(({ type }) => type === "error");
  failed?.actions?.[0]?.onClick?.();
  // So the retry has to take up files that failed in three ways: refused, sent in vain and not
  // sent at all. The folder has other files too, hence no exact list.
  const there = () => expect(readdirSync(`${folder}/docs`)).toEqual(expect.arrayContaining(names));
  await vi.waitFor(there, 5000);
  await vi.waitFor(() => expect(tree.uploads.isUploading).toBe(false));
});
