/*
 * Runs addComposerFiles against a real ComposerInput, once for the limit and once for uploads
 * through a stubbed client. The files hold a few bytes and none is a picture, so preparation hands
 * each back unchanged and no worker starts.
 */
import { expect, test, vi } from "vitest";
import { ComposerInput } from "#shared/runtime/conversation/composer/composer-input.ts";
import type { UploadResult } from "#shared/runtime/files/thread-files.ts";
import { addComposerFiles } from "./add-composer-files.ts";

const filesNamed = (...names: string[]) => names.map((name) => new File([name], name));

test("keeps the first files that fit, and names the limit whenever one does not", async () => {
  const input = new ComposerInput();
  const onError = vi.fn();
  // Neither call waits for the other. The first adds its two files before its first await, so the
  // second finds 2 of 3 places taken, keeps c.txt and reports d.txt.
  await Promise.all([
    addComposerFiles(input, filesNamed("notes", "b.py"), { maxFiles: 3, onError }),
    addComposerFiles(input, filesNamed("c.txt", "d.txt"), { maxFiles: 3, onError }),
  ]);
  expect(input.pendingFiles).toMatchObject([
    { name: "notes", fileType: "binary", mimeType: "text/plain", status: "ready" },
    { name: "b.py", fileType: "code" },
    { name: "c.txt", fileType: "text" },
  ]);
  expect(onError.mock.calls).toEqual([["Maximum 3 files allowed per message"]]);

  // Three files against a limit of 2 leave no room. Without onError the message lands in
  // input.error.
  await addComposerFiles(input, filesNamed("e.txt"), { maxFiles: 2 });
  expect([input.pendingFiles.length, input.error]).toEqual([
    3,
    "Maximum 2 files allowed per message",
  ]);
});

test("each upload fails alone, and a file that was removed meanwhile is not sent", async () => {
  const input = new ComposerInput();
  const startUpload = vi.fn(async (_id: string, _uri: string, name: string) => {
    if (name === "bad.txt") throw new Error("Too large");
    return {} as UploadResult;
  });
  const adding = addComposerFiles(input, filesNamed("gone.txt", "bad.txt", "good.txt"), {
    fileClient: { startUpload },
    spaceId: "space",
  });
  // The attachments are on the input as soon as the call returns its promise, while uploads wait
  // for preparation, so this removal comes before any upload.
  input.removeFile(input.pendingFiles[0]?.id as string);
  await adding;
  expect(startUpload.mock.calls.map(([, , name]) => name)).toEqual(["bad.txt", "good.txt"]);
  expect(input.pendingFiles).toMatchObject([
    { status: "error", errorMessage: "Too large" },
    { status: "ready", progress: 100 },
  ]);
});
