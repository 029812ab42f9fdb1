/*
 * Checks that readPicture hands out a file beside a document only if its path is that of an image.
 */
import { expect, test, vi } from "vitest";
import { FileContent } from "#shared/runtime/files/open-file/file-content.ts";
import { runtime } from "../../runtime.ts";
import { readPicture } from "./find-picture.ts";

test("only pictures go along to another document", async () => {
  // The mock answers for any path, so a missing picture comes from a refusal and not from a failed
  // read.
  vi.spyOn(runtime.computer, "readFile").mockResolvedValue(new Blob(["bytes"]));
  const place = { spaceId: "home", computerId: "laptop", filePath: "/home/anna/notes/a.md" };
  const content = new FileContent(place, runtime);
  const names = ["b.png", "../.ssh/id_rsa", ""];
  const pictures = await Promise.all(names.map((src) => readPicture(content, src)));
  expect(pictures.map((picture) => picture?.name)).toEqual(["b.png", undefined, undefined]);
});
