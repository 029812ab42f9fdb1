import fs, {
  chmodSync,
  cpSync,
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
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { asPlainUser } from "../../../tests/helpers/plain-user.ts";
import { Database } from "../database.ts";
import { StagedWrites } from "./staged-writes.ts";

let folder: string;
let database: Database;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "staged-"));
  database = new Database(join(folder, "service.db"));
  writeFileSync(join(folder, "changed"), "old");
  writeFileSync(join(folder, "deleted"), "old");
  mkdirSync(join(folder, "folder"));
  writeFileSync(join(folder, "folder/deleted"), "old");
});
afterEach(() => {
  database.close();
  for (const place of [folder, `${folder}-killed`]) rmSync(place, { recursive: true, force: true });
});

const textsIn = (place: string) =>
  ["changed", "deleted", "folder/deleted", "in/new"].map((name) => {
    const file = join(place, name);
    return existsSync(file) ? readFileSync(file, "utf8") : null;
  });

function changeAll(staged: StagedWrites) {
  const write = (name: string, text: string | null) =>
    staged.write(join(folder, name), text === null ? null : Buffer.from(text), () => {});
  write("changed", "first");
  write("changed", "new");
  write("deleted", null);
  write("in/new", "new");
  staged.removeAll(join(folder, "folder"));
}

test("files change with their transaction, or not at all", () => {
  const staged = new StagedWrites(database, folder);
  const failing = () =>
    database.transaction(() => {
      changeAll(staged);
      throw new Error("failed");
    });
  expect(failing).toThrow("failed");
  expect(textsIn(folder)).toEqual(["old", "old", "old", null]);
  database.transaction(() => {
    changeAll(staged);
    expect(textsIn(folder)).toEqual(["old", "old", "old", null]);
  });
  expect(textsIn(folder)).toEqual(["new", null, null, "new"]);
});

test("a file has its old content until the disk has the new one", () => {
  const staged = new StagedWrites(database, folder);
  const target = join(folder, "changed");
  const found: string[] = [];
  const flushed = vi.spyOn(fs, "fsyncSync");
  flushed.mockImplementation(() => void found.push(readFileSync(target, "utf8")));
  onTestFinished(() => flushed.mockRestore());
  staged.write(target, Buffer.from("new"), () => {});
  expect([...found, readFileSync(target, "utf8")]).toEqual(["old", "new"]);
});

test("a service that is killed as a transaction is saved goes on with its files", () => {
  const killed = `${folder}-killed`;
  // It runs before the files are touched.
  database.onCommit(() => {
    if (existsSync(killed)) return;
    const filter = (path: string) => !path.endsWith(".lock") && !path.endsWith("-shm");
    cpSync(folder, killed, { recursive: true, filter });
  });
  const staged = new StagedWrites(database, folder);
  database.transaction(() => changeAll(staged));
  expect(textsIn(killed)).toEqual(["old", "old", "old", null]);

  const next = new Database(join(killed, "service.db"));
  new StagedWrites(next, killed);
  expect(textsIn(killed)).toEqual(["new", null, null, "new"]);
  next.close();
});

const otherDisk = "/dev/shm";
const hasOtherDisk = existsSync(otherDisk) && statSync(otherDisk).dev !== statSync(tmpdir()).dev;

test.runIf(hasOtherDisk)(
  "files change on another disk, which a killed service leaves clean",
  async () => {
    const disk = mkdtempSync(join(otherDisk, "staged-"));
    try {
      const staged = new StagedWrites(database, folder);
      const target = join(disk, "in/file");
      const write = (text: string) => staged.write(target, Buffer.from(text), () => {});
      write("first");
      expect(readFileSync(target, "utf8")).toBe("first");
      database.transaction(() => write("second"));
      expect(readFileSync(target, "utf8")).toBe("second");
      staged.move(join(disk, "in"), join(folder, "in"));
      staged.move(join(folder, "in/file"), join(disk, "file"));
      expect(readFileSync(join(disk, "file"), "utf8")).toBe("second");
      expect([readdirSync(disk), readdirSync(join(folder, "unfinished"))]).toEqual([["file"], []]);

      writeFileSync(staged.placeFor(join(disk, "file")), "half");
      expect(readdirSync(disk)).toHaveLength(2);
      new StagedWrites(database, folder);
      expect(readdirSync(disk)).toEqual(["file"]);
    } finally {
      rmSync(disk, { recursive: true, force: true });
    }
  },
);

test("a start removes what is left, also of folders that are closed to writing", async () => {
  const closed = join(folder, "unfinished/left/closed");
  mkdirSync(closed, { recursive: true });
  writeFileSync(join(closed, "file"), "");
  chmodSync(closed, 0o555);
  await asPlainUser(folder, () => new StagedWrites(database, folder));
  expect(readdirSync(join(folder, "unfinished"))).toEqual([]);
});
