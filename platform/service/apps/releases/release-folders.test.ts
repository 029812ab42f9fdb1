/*
 * Checks how apps that shared one home get their own, with a real database and real files in a
 * temporary folder. `beforeEach` lays out the old state, `open` stands for a start of the service,
 * and the tests then call `handOutHomes`: undisturbed, or with an obstacle that is gone by the
 * second start.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { Database } from "../../database.ts";
import { StagedWrites } from "../../files/staged-writes.ts";
import { ReleaseFolders } from "./release-folders.ts";

let dataFolder: string;
let database: Database;

/** As the next start finds them. */
function open(): ReleaseFolders {
  database.close();
  database = new Database(join(dataFolder, "service.db"));
  const staged = new StagedWrites(database, dataFolder);
  const clock = {
    now: Date.now,
    // Calls back at once, so the wait for processes of the last start takes no time here.
    after(_: number, callback: () => void) {
      callback();
      return () => {};
    },
  };
  return new ReleaseFolders({ clock, database, dataFolder, staged } as never);
}

function write(...names: string[]) {
  for (const name of names) {
    const file = join(dataFolder, "releases", name);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, "");
  }
}

/** A data folder from when apps had one home. */
beforeEach(() => {
  dataFolder = mkdtempSync(join(tmpdir(), "homes-"));
  database = new Database(join(dataFolder, "service.db"));
  for (const id of ["dinner", "party", "wedding"]) {
    database.run("INSERT INTO published_apps VALUES (?, ?, NULL)", [id, id]);
    database.run("INSERT INTO drive_items (id, space_id) VALUES (?, 'home')", [id]);
  }
  database.run("INSERT INTO spaces (id) VALUES ('home')");
  // Without the table and the record of its step, the next `Database` makes it again, with these
  // three apps in it.
  database.run("DROP TABLE apps_sharing_home");
  database.run("DELETE FROM schema_steps WHERE name = 'apps_sharing_home'");
  // The first two are shared files. Folders named after apps are not, and `party` has none yet.
  write("board.json", "photos/1.jpg", "dinner/release/main.js", "wedding/release/main.js");
});
afterEach(() => {
  database.close();
  rmSync(dataFolder, { recursive: true });
});

const filesOf = (folders: ReleaseFolders, id: string) => readdirSync(folders.homeOf(id)).sort();

test("apps that had one home get a copy of it each, and new ones an empty one", async () => {
  const folders = open();
  await folders.handOutHomes();
  for (const id of ["dinner", "party", "wedding"]) {
    expect(filesOf(folders, id)).toEqual(["board.json", "photos"]);
  }
  expect(new Set(["dinner", "party", "wedding"].map((id) => folders.homeOf(id))).size).toBe(3);
  expect(readdirSync(folders.root).sort()).toEqual(["dinner", "party", "wedding"]);
  // Comes after the list of folders, since `homeOf` makes the one it names and `new` would show up
  // there.
  expect(filesOf(folders, "new")).toEqual([]);

  // What comes to lie there later is nobody's home.
  write("notes.txt");
  await open().handOutHomes();
  expect(existsSync(join(folders.root, "notes.txt"))).toBe(true);
});

test.each([
  // As when the disk is full: nobody loses what all have written.
  { obstacle: "party", sharing: ["dinner", "party", "wedding"] },
  // As when the service is killed, while the shared files go to the last app that waits.
  { obstacle: "dinner/home/photos/1.jpg/2.jpg", sharing: [] },
])("what was cut off at $obstacle goes on at the next start", async ({ obstacle, sharing }) => {
  const logged = vi.spyOn(console, "error").mockImplementation(() => {});
  onTestFinished(() => logged.mockRestore());
  // A file in place of the folder `party` stops the first copy, so all three still share. A filled
  // folder `1.jpg` stops the move of `photos` to `dinner`, which is first by id and so served
  // last; the others have their copies by then.
  write(obstacle);
  const folders = open();
  await folders.handOutHomes();
  expect(logged).toHaveBeenCalledOnce();
  const ids = ["dinner", "party", "wedding"];
  expect(ids.filter((id) => folders.homeOf(id) === folders.root)).toEqual(sharing);

  // In the second case this removes `dinner/home/photos`, so that the shared `photos` can move
  // there.
  rmSync(join(folders.root, obstacle.replace("/1.jpg/2.jpg", "")), { recursive: true });
  const next = open();
  await next.handOutHomes();
  for (const id of ids) expect(filesOf(next, id)).toEqual(["board.json", "photos"]);
  expect(readdirSync(next.root).sort()).toEqual(ids);
});
