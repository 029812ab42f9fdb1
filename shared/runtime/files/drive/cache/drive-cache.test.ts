/*
 * Runs the caches of the drive against a twin of the sync engine and checks what can be read back
 * after listings, changes, moves and evictions. Before each test a new engine and runtime are made
 * and the local database is opened; afterwards the engine is reset. Short helpers write and read
 * listings of the container "c". The two eviction tests construct CacheEviction themselves, so no
 * count of writes has to be reached first.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createSyncEngineTwin } from "#platform/sync-engine/node/twin.ts";
import { compareFsEntries, type FsEntry } from "../../../../sync/fs-entry.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { type FakeStores, testRuntime } from "../../../testing.ts";
import { CacheEviction } from "./cache-eviction.ts";
import type { DriveCache } from "./drive-cache.ts";

let runtime: AppRuntime;
let cache: DriveCache;

beforeEach(async () => {
  const engine = createSyncEngineTwin();
  const session = { activeSession: { type: "user", userId: "anna", email: "" } };
  const loadSyncEngine = async () => engine;
  runtime = testRuntime({ session } as FakeStores, { loadSyncEngine });
  cache = runtime.drive.cache;
  await runtime.db.openLocal();
});
afterEach(() => runtime.db.resetEngine());

/** A name that ends with "/" is a directory. */
const entry = (name: string): FsEntry => ({
  name: name.replace("/", ""),
  type: name.endsWith("/") ? "dir" : "file",
});

/**
 * A cursor makes the page an incomplete one; without it the listing counts as whole. It names the
 * last place loaded: "d:m" is the directory m, "f:a" the file a.
 */
const list = (path: string, names: string[], cursor: string | null = null) => {
  const page = { entries: names.map(entry), hasMore: cursor !== null, cursor };
  return cache.fs.replaceCacheEntries("c", "", new Map([[path, page]]));
};

/**
 * Null means that the directory is not cached, while an empty array is a directory known to be
 * empty.
 */
const read = async (path: string) => {
  const listing = await cache.fs.readCachedListing("c", path);
  return listing?.entries.map(({ name, type }) => name + (type === "dir" ? "/" : "")) ?? null;
};

const change = (path: string, added: string[], deleted: string[] = []) =>
  cache.fs.applyDelta({ containerId: "c", path, added: added.map(entry), deleted });

test("entries stand in the order of the pages, which decides what a page takes in", async () => {
  // Directories come first, then names by code point. The last two tell that from an order by
  // UTF-16 units: U+FF21 is below U+1F600, but the emoji begins with the surrogate 0xD83D, which
  // is below 0xFF21.
  const names = ["b/", "é/", "B", "a", "z", "é", "\uff21", "😀"];
  await list("", names.toReversed());
  expect(await read("")).toEqual(names);
  expect(names.toReversed().map(entry).sort(compareFsEntries)).toEqual(names.map(entry));

  await list("paged", ["a/", "m/"], "d:m");
  // A file stands behind every directory and z behind m, so both lie beyond the cursor and are
  // left to a later page.
  expect(await change("paged", ["a.txt", "z/"])).toBe(false);
  expect(await change("paged", ["b/"])).toBe(true);
  expect(await read("paged")).toEqual(["a/", "b/", "m/"]);
});

test("a change is taken over once, and only where the directory is known", async () => {
  expect(await change("unknown", ["a"])).toBe(false);
  expect(await read("unknown")).toBeNull();
  await list("", ["docs/", "old"]);
  await list("docs", ["a"]);
  expect(await change("", ["new", "old"], ["docs"])).toBe(true);
  // The same change again touches no row: new is there already and docs is gone.
  expect(await change("", ["new"], ["docs"])).toBe(false);
  expect(await read("")).toEqual(["new", "old"]);
  expect(await read("docs")).toBeNull();
});

test("a listing is written only where it tells something new", async () => {
  const writes = vi.spyOn(runtime.db, "writeTransaction");
  const isWritten = async (...listing: Parameters<typeof list>) => {
    writes.mockClear();
    await list(...listing);
    return writes.mock.calls.length > 0;
  };
  await list("", ["docs/", "a"]);
  await change("", ["b"]);
  expect(await isWritten("", ["docs/", "a", "b"])).toBe(false);
  // In turn b goes, c comes, docs turns from a directory into a file, and everything goes.
  for (const names of [["docs/", "a"], ["docs/", "a", "c"], ["a", "c", "docs"], []]) {
    expect(await isWritten("", names)).toBe(true);
    expect(await read("")).toEqual(names);
    expect(await isWritten("", names)).toBe(false);
  }
  // The entries are still none; the cursor and hasMore alone are reason enough to write.
  expect(await isWritten("", [], "f:a")).toBe(true);
  await cache.fs.invalidateAll();
  // An identical page has to be written once the directory is stale, since the write is what makes
  // it current again.
  expect(await isWritten("", [], "f:a")).toBe(true);
  expect(await cache.fs.readCachedState("c", "")).toMatchObject({ stale: false, cursor: "f:a" });
});

test("a directory that changes or moves concerns those below it, and no other", async () => {
  // The name srcx begins with src but does not lie below it, so a match by bare prefix would fail
  // here.
  for (const path of ["src", "src/lib", "srcx"]) await list(path, ["a"]);
  await cache.fs.invalidateDirectory("c", "src");
  const states = ["src", "src/lib", "srcx"].map((path) => cache.fs.readCachedState("c", path));
  expect(await Promise.all(states)).toMatchObject([
    { stale: true },
    { stale: true },
    { stale: false },
  ]);

  await list("", ["src/", "srcx/"]);
  await cache.fs.moveEntries("c", new Map([["src", "app"]]));
  expect(await Promise.all(["", "app", "app/lib", "src", "srcx"].map(read))).toEqual([
    ["app/", "srcx/"],
    ["a"],
    ["a"],
    null,
    ["a"],
  ]);
});

test("what is listed at its new place before the cache hears of a move stands there once", async () => {
  await list("", ["docs/"]);
  await list("docs", ["a", "deep/"]);
  await list("docs/deep", ["b"]);
  // From here docs and notes are cached side by side, both with a and deep/. The move has to merge
  // them: new stays, and notes/deep, which was never listed, takes over b from docs/deep.
  await list("", ["docs/", "notes/"]);
  await list("notes", ["a", "deep/", "new"]);
  await cache.fs.moveEntries("c", new Map([["docs", "notes"]]));
  expect(await Promise.all(["", "notes", "notes/deep", "docs"].map(read))).toEqual([
    ["notes/"],
    ["deep/", "a", "new"],
    ["b"],
    null,
  ]);
});

test("texts and results of git hold until they are invalidated; listings go with the user", async () => {
  const location = { type: "container", spaceId: "s", containerId: "c", path: "a.txt" } as const;
  await cache.file.cacheTextContent(location, "text");
  expect(await cache.file.getCachedContent({ ...location, driveItemId: "d" })).toBe("text");
  const execute = vi.spyOn(runtime.db, "execute");
  // A build tells of hundreds of files at once, and whatever the page shows waits for the same database.
  const others = Array.from({ length: 300 }, (_, index) => ({ ...location, path: `${index}` }));
  // All 301 calls run before the first deletion starts, as that waits for a microtask, so their
  // ids go in one statement.
  await Promise.all([...others, location].map((one) => cache.file.invalidate(one)));
  expect(execute.mock.calls.length).toBeLessThanOrEqual(2);
  expect(await cache.file.getCachedContent(location)).toBeNull();

  await cache.git.write("c", "files", "main", "commit 1", ["a"]);
  await cache.git.write("c", "diff", "a", "commit 1", "+");
  expect(await cache.git.read("c", "files", "main", "commit 1")).toEqual(["a"]);
  expect(await cache.git.read("c", "files", "main", "commit 2")).toBeNull();
  await cache.git.invalidateKinds("c", ["files"]);
  expect(await cache.git.read("c", "files", "main", "commit 1")).toBeNull();

  await list("", ["a"]);
  await cache.fs.clearAllLocalCaches();
  expect(await read("")).toBeNull();
  // The diff has outlived both steps: invalidateKinds named only files, and clearing took the
  // listings but not the results of git.
  expect(await cache.git.read("c", "diff", "a", "commit 1")).toBe("+");
});

test("when the listings are too large, the directory goes first that was not looked at for longest", async () => {
  const names = Array.from({ length: 10 }, (_, index) => `${index}`);
  for (const path of ["a", "b"]) await list(path, names);
  // Gives both directories the same age; reading the state of a then touches it, which leaves b as
  // the one to go.
  await runtime.db.execute("UPDATE fs_dir_meta SET cached_at = 1");
  await cache.fs.readCachedState("c", "a");
  // An entry counts 42 here.
  expect(await new CacheEviction(runtime, 15 * 42).evictFsEntries()).toBe(5);
  // Twenty entries come to 840, above the budget of 630. Halving b keeps its first five, 0 to 4,
  // so its cursor is the file 4, and the 15 entries left are exactly 630, which is not over.
  const trimmed = await runtime.db.getAll("SELECT cursor FROM fs_dir_meta WHERE has_more");
  expect(trimmed).toEqual([{ cursor: "f:4" }]);
  // Of the five rows left in b, halving takes 3, then 1, and the last goes with its directory. The
  // ten entries of a are exactly 420 and stay.
  expect(await new CacheEviction(runtime, 10 * 42).evictFsEntries()).toBe(5);
  expect([await read("a"), await read("b")]).toEqual([names, null]);
});

test("512 pictures are kept, those seen last", async () => {
  await runtime.db.execute(`INSERT INTO asset_render_cache (id, last_seen_at)
    SELECT value, value FROM json_each('${JSON.stringify(Array.from({ length: 600 }, (_, id) => id))}')`);
  // Each id is also its own last_seen_at, so the 88 beyond 512 are those from 0 to 87.
  const ids = await new CacheEviction(runtime).evictAssetCache();
  expect(ids.map(Number).sort((a, b) => a - b)).toEqual(Array.from({ length: 88 }, (_, id) => id));
});
