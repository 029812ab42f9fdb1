/*
 * Runs real files through the upload queue and then compares three views of the result: the
 * toasts, the row that was marked as uploading, and the folder on the disk. Two uploads share one
 * queue, and four of the six names in the first must fail without stopping those behind them.
 */
import { mkdirSync, readdirSync, readFileSync } from "node:fs";
import { autorun } from "mobx";
import { expect, test, vi } from "vitest";
import { openFiles } from "../../../../tests/drive-files.ts";
import { fsNodeKey } from "../node-keys.ts";
import { DriveUploads } from "./drive-uploads.ts";

test("what can't arrive is named, replaces nothing, and keeps no other file back", async () => {
  const { containerId, folder, put, request, runtime, shown } = await openFiles();
  mkdirSync(`${folder}/docs`);
  put("docs/old.txt", "docs/unlisted.txt");
  await runtime.fs.loadDirectory(containerId, "docs");
  // Written after the listing was loaded, so that listing was made without it.
  put("docs/later.txt");
  const error = vi.spyOn(runtime.toast, "error");
  // Taken before the mock is replaced; calling `request` from its own replacement would never end.
  const send = request.getMockImplementation() as typeof fetch;
  request.mockImplementation(async (url, init) => {
    const file = init?.body instanceof FormData && init.body.get("file");
    return file instanceof File && file.name === "large.bin"
      ? Response.json({ error: "Too large" }, { status: 413 })
      : send(url, init);
  });
  const uploads = new DriveUploads(runtime);
  const marked: string[] = [];
  const stop = autorun(() => {
    for (const name of ["a.txt", "old.txt"]) {
      const key = fsNodeKey(containerId, `docs/${name}`);
      if (uploads.isUploadingTo({ key, isExpanded: false })) marked.push(name);
    }
  });

  // A constructed File has no `webkitRelativePath` to go by, so the folders in "album/deep/b.txt"
  // come from its name.
  const names = ["a.txt", "old.txt", "large.bin", "later.txt", "album/deep/b.txt"];
  const files = names.map((name) => new File(["new"], name));
  await Promise.all([
    uploads.upload(files, { containerId, path: "docs" }, ["album/locked.txt"]),
    uploads.upload([new File(["new"], "old.txt")], { containerId, path: "docs" }),
  ]);
  stop();

  // Five files and one unreadable name make 6, of which four fail, so 2 have arrived. The
  // unreadable one comes first, as the list of failures begins with it.
  expect(error.mock.calls.flat()).toEqual([
    "Uploaded 2/6 files. Failed: album/locked.txt, old.txt, large.bin, later.txt",
    "Failed to upload old.txt",
  ]);
  // "old.txt" is found in the folder before it could become the current file, so its row is not
  // marked.
  expect(marked).toEqual(["a.txt"]);
  expect(uploads.isUploading).toBe(false);
  expect(readFileSync(`${folder}/docs/old.txt`, "utf8")).toBe("docs/old.txt");
  expect(readFileSync(`${folder}/docs/album/deep/b.txt`, "utf8")).toBe("new");
  await runtime.fs.loadDirectory(containerId, "docs");
  expect((await shown("docs")).sort()).toEqual(readdirSync(`${folder}/docs`).sort());
});
