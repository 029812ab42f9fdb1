import { readdirSync, readFileSync } from "node:fs";
import { expect, test, vi } from "vitest";
import { openDrive } from "../../../../../tests/helpers/drive-tree.ts";
import { addedFileUrl, addFilesBeside } from "./add-beside.ts";

test("files come to lie beside a file, under names that are free, and show while they are on their way", async () => {
  const { containerId, folder, put, request, runtime } = await openDrive();
  put("docs/image.png");
  const send = request.getMockImplementation() as typeof fetch;
  request.mockImplementation(async (url, init) => {
    const file = init?.body instanceof FormData && init.body.get("file");
    return file instanceof File && file.name === "large.mov"
      ? Response.json({ error: "Too large" }, { status: 413 })
      : send(url, init);
  });
  const toast = vi.spyOn(runtime.toast, "custom");
  const target = { containerId, filePath: "docs/plan.md" };
  const file = (name: string) => new File([`new ${name}`], name);

  const pasted = await Promise.all([
    addFilesBeside(runtime, target, [file("image.png"), file("LICENSE")]),
    addFilesBeside(runtime, target, [file("image.png"), file("large.mov")]),
  ]);
  const added = pasted.flat();
  expect(added.map(({ name }) => name)).toEqual([
    "image 2.png",
    "LICENSE",
    "image 3.png",
    "large.mov",
  ]);
  expect(addedFileUrl(target, "docs/image 2.png")).toMatch(/^blob:/);
  expect(await Promise.all(added.map(({ arrival }) => arrival))).toEqual([true, true, true, false]);
  const told = { message: "Failed to upload large.mov", description: "Too large" };
  expect(toast.mock.calls).toMatchObject([[told]]);
  expect(addedFileUrl(target, "docs/image 2.png")).toBeUndefined();
  expect(readdirSync(`${folder}/docs`)).toContain("LICENSE");
  expect(readFileSync(`${folder}/docs/image 3.png`, "utf8")).toBe("new image.png");
});
