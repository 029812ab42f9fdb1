import { randomUUID } from "node:crypto";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { DownloadFolder } from "./download-folder.ts";
import { DownloadedFile } from "./downloaded-file.ts";

test("what is whole goes to the user, also after a kill, and its place is told until the next end", async () => {
  const home = mkdtempSync(join(tmpdir(), "download-folder-"));
  onTestFinished(() => rmSync(home, { recursive: true }));
  const app = { getPath: (name: string) => join(home, name) };
  const folder = new DownloadFolder(app);
  mkdirSync(folder.path, { recursive: true });
  mkdirSync(join(home, "downloads"));
  writeFileSync(join(home, "downloads", "film.mp4"), "The user's own");
  const save = async (id: string, fileName: string, isPrivate = false) => {
    writeFileSync(join(folder.path, id), id);
    const file = new DownloadedFile({ id, url: "", fileName }, folder, () => {}, isPrivate);
    await file.end(true);
    return file;
  };
  const [whole, secret, moved, left] = Array.from({ length: 4 }, () => randomUUID()) as [
    string,
    string,
    string,
    string,
  ];
  const place = join(home, "downloads", "film (1).mp4");
  expect((await save(whole, "film.mp4")).path).toBe(place);
  expect(readFileSync(place, "utf8")).toBe(whole);
  // The program was killed on the way.
  mkdirSync(join(folder.path, `${left}-file`));
  writeFileSync(join(folder.path, `${left}-file`, "left.txt"), left);
  await save(secret, "secret.txt", true);
  await (await save(moved, "moved.txt")).moveTo(join(home, "moved.txt"));
  writeFileSync(join(folder.path, `${randomUUID()}.crdownload`), "Half");
  // The user has named a folder with their own files as that of the program.
  writeFileSync(join(folder.path, "photo.jpg"), "");

  const end = folder.handOver();
  writeFileSync(join(folder.path, randomUUID()), "Begins with the next start");
  await end;
  const names = ["film (1).mp4", "film.mp4", "left.txt"];
  expect(readdirSync(join(home, "downloads")).sort()).toEqual(names);

  const next = new DownloadFolder(app);
  await next.handOver();
  const ids = [whole, secret, moved, left];
  const places = { [whole]: place, [left]: join(home, "downloads", "left.txt") };
  for (const _ of ["before", "after a reload"]) expect(await next.takePlaces(ids)).toEqual(places);
  await next.handOver();
  expect(await next.takePlaces(ids)).toEqual({});
  expect(readdirSync(folder.path)).toEqual(["photo.jpg"]);
});

const otherDisk = "/dev/shm";

test.runIf(existsSync(otherDisk))("a file comes whole to another disk, or not at all", async () => {
  const [home, downloads] = [tmpdir(), otherDisk].map((place) => {
    const folder = mkdtempSync(join(place, "download-folder-"));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    return folder;
  }) as [string, string];
  const app = { getPath: (name: string) => (name === "downloads" ? downloads : home) };
  const folder = new DownloadFolder(app);
  const id = randomUUID();
  mkdirSync(join(folder.path, `${id}-file`), { recursive: true });
  const size = 2 ** 24;
  writeFileSync(join(folder.path, `${id}-file`, "film.mp4"), Buffer.alloc(size));
  // The program was killed while it copied.
  writeFileSync(join(downloads, `.${id}-file.tmp`), "Half");
  const sizes = new Set<number | undefined>();
  const look = () =>
    sizes.add(statSync(join(downloads, "film.mp4"), { throwIfNoEntry: false })?.size);
  const looking = setInterval(look);
  await folder.handOver();
  clearInterval(looking);
  look();
  expect([...sizes]).toEqual([undefined, size]);
  expect(readdirSync(downloads)).toEqual(["film.mp4"]);
});
