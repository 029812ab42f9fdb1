/*
 * Adds files beside a document in a drive with a real folder on disk, and checks their names,
 * their temporary URLs and what arrives. Both tests wrap the drive's own request handler, so that
 * chosen uploads fail while all other requests go through. Names are there at once, but the disk
 * may be read only after `arrival` has answered.
 */
import { readdirSync, readFileSync } from "node:fs";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { openDrive } from "../../../../../tests/helpers/drive-tree.ts";
import { addedFileUrl, addFilesBeside } from "./add-beside.ts";

beforeAll(() => {
  // Only the date stands still, for the names of pasted pictures; real timers go on, which
  // `vi.waitFor` and the uploads may need. Month 4 is May.
  vi.useFakeTimers({ toFake: ["Date"], now: new Date(2026, 4, 3, 14, 5, 6) });
});
afterAll(() => void vi.useRealTimers());

test("files come to lie beside a file, under names that are free, and show while they are on their way", async () => {
  const { containerId, folder, put, request, runtime } = await openDrive();
  put("docs/photo.png");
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

  // Neither call finds the other's files in the folder listing. Names given out are also looked up
  // among the URLs of files under way, so the second "image.png" gets a 2, and "PHOTO.png" a 3
  // after "photo.png" on disk and "photo 2.png" under way.
  const pasted = await Promise.all([
    addFilesBeside(runtime, target, [file("photo.png"), file("LICENSE"), file("image.png")]),
    addFilesBeside(runtime, target, [file("image.png"), file("large.mov"), file("PHOTO.png")]),
  ]);
  const added = pasted.flat();
  expect(added.map(({ name }) => name)).toEqual([
    "photo 2.png",
    "LICENSE",
    "plan-2026-05-03-14-05-06.png",
    "plan-2026-05-03-14-05-06 2.png",
    "large.mov",
    // To many disks it would be the same name.
    "PHOTO 3.png",
  ]);
  expect(addedFileUrl(target, "docs/photo 2.png")).toMatch(/^blob:/);
  expect(await Promise.all(added.map(({ arrival }) => arrival))).toEqual([
    true,
    true,
    true,
    true,
    false,
    true,
  ]);
  const told = { message: "Failed to upload large.mov", description: "Too large" };
  expect(toast.mock.calls).toMatchObject([[told]]);
  // The entry goes once the upload has ended, though the blob URL itself is revoked only a minute
  // later.
  expect(addedFileUrl(target, "docs/photo 2.png")).toBeUndefined();
  expect(readdirSync(`${folder}/docs`)).toContain("LICENSE");
  expect(readFileSync(`${folder}/docs/photo 2.png`, "utf8")).toBe("new photo.png");
});

test('a file that can\'t reach the service shows until "Retry" has brought it', async () => {
  const { containerId, folder, request, runtime } = await openDrive();
  const send = request.getMockImplementation() as typeof fetch;
  let isOnline = false;
  request.mockImplementation(async (url, init) => {
    if (!isOnline && init?.body instanceof FormData) throw new TypeError("Failed to fetch");
    return send(url, init);
  });
  const toast = vi.spyOn(runtime.toast, "custom");
  const target = { containerId, filePath: "plan.md" };
  const [added] = await addFilesBeside(runtime, target, [new File(["new"], "photo.png")]);
  const retry = async (time: number) => {
    await vi.waitFor(() => expect(toast).toHaveBeenCalledTimes(time));
    expect(addedFileUrl(target, "photo.png")).toMatch(/^blob:/);
    toast.mock.lastCall?.[0].actions?.[0]?.onClick?.();
  };
  await retry(1);
  // The first retry has to fail before the connection is back, or it could succeed and no second
  // toast would come.
  await vi.waitFor(() => expect(toast).toHaveBeenCalledTimes(2));
  isOnline = true;
  await retry(2);
  // It is still the promise from the first attempt: failed tries leave it pending.
  expect(await added?.arrival).toBe(true);
  expect(readFileSync(`${folder}/photo.png`, "utf8")).toBe("new");
});
