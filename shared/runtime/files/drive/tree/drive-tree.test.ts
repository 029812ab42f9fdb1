/*
 * These tests run the drive tree against a real cache database and a service played by a plain
 * object. A request reads the object and writes a page into the cache, and the tree learns of it
 * by watching the database, so the rows come some time after the call. openDrive sets this up and
 * draws the rows as lines of text, which the tests await after they toggle folders, change the
 * disk, cut the service off or alter a computer. The log of requested paths shows what was asked
 * for and how often.
 */
import { autorun, observable, runInAction } from "mobx";
import { expect, onTestFinished, test, vi } from "vitest";
import { createSyncEngineTwin } from "#platform/sync-engine/node/twin.ts";
import type { SqlRow } from "../../../../sync/engine.ts";
import type { FsEntry } from "../../../../sync/fs-entry.ts";
import { displayStateOf } from "../../../computers/computer-states.ts";
import { CallError } from "../../../ground/api/responses.ts";
import { memoryStorage, testRuntime } from "../../../testing.ts";
import { FsCacheDirectoryNotFoundError } from "../../fs/fs-source.ts";
import type { DriveFlatRow } from "./drive-row.ts";

/** The entries of each directory. One with "/" at its end is a directory; "…" stands for further pages. */
type Disk = Record<string, string[]>;

/** A window of somebody who has the storage "Files", whose files the service has. */
async function openDrive({ storage = memoryStorage(), computer = {} as SqlRow } = {}) {
  const engine = createSyncEngineTwin();
  // Read anew at each request, so a test changes what the service has by changing this object, and
  // the tree sees it once a listing is loaded again.
  const disk: Disk = {
    "": ["b.txt", "docs/", "a.txt"],
    docs: ["guide/", "plan.md"],
    "docs/guide": [],
  };
  let failure: string | null = null;
  const asked: string[] = [];
  const load = async (containerId: string, path: string) => {
    // Logged before anything can fail, so refused requests count as well.
    asked.push(path);
    if (failure) throw new CallError(failure);
    const names = disk[path];
    // The loader treats this error apart from others: a folder below the top is reported as gone
    // instead of being tried again.
    if (!names) throw new FsCacheDirectoryNotFoundError("fs resource listing");
    const hasMore = names.at(-1) === "…";
    const page = {
      entries: names.filter((name) => name !== "…").map(entryOf),
      hasMore,
      cursor: null,
    };
    // Nothing is returned to the tree. The page reaches it through the cache, as with the real
    // service. `runtime` is declared further down, which works because no request comes before it
    // is set.
    await runtime.drive.cache.fs.replaceCacheEntries(containerId, "", new Map([[path, page]]));
  };
  const runtime = testRuntime(
    {
      session: { activeSession: { type: "user", userId: "anna", email: "" } },
      space: observable({ currentSpaceId: "home" }),
      syncStatus: { hasSynced: true },
      computerSettings: {
        displayComputers: [computer as never],
        isRead: true,
        computerLabelMap: new Map(),
        // Reads the computer at each call, so when a test passes an observable one, its changes
        // reach the tree.
        displayState: () =>
          displayStateOf(computer.lifecycle_operation, computer.connection_state, false),
        wakeIfAsleep: async () => {},
      },
      fs: {
        openContainer: (id) => load(id, ""),
        loadDirectory: load,
        async closeContainer() {},
        async loadNextPage() {},
      },
    },
    { loadSyncEngine: async () => engine, storage },
  );
  const { db, drive } = runtime;
  await db.openLocal();
  const add = (given: SqlRow) => {
    // What a test gives comes last and wins. Without a path the item lies at the top under its
    // name, as "Files" does.
    const row = { space_id: "home", path: given.name ?? null, parent_path: "", ...given };
    // An array in a template string is joined with commas, so three columns give "?,?,?", and the
    // column names are listed the same way.
    const marks = Object.keys(row).map(() => "?");
    return db.execute(
      `INSERT INTO drive_items (${Object.keys(row)}) VALUES (${marks})`,
      Object.values(row),
    );
  };
  await db.execute("DELETE FROM drive_items");
  await add({ id: "files", name: "Files", type: "storage" });
  await drive.openTree();
  const { tree } = drive;
  if (!tree) throw new Error("There is no tree");
  let rows: readonly DriveFlatRow[] = [];
  // Keeps the rows observed, so MobX keeps their computed values between reads. Otherwise each
  // read could make new row objects, and comparing them by identity would tell nothing.
  const stop = autorun(() => {
    rows = tree.rows;
  });
  // May run twice, since a test can close its window itself before the end of the test does.
  const close = async () => {
    stop();
    drive.close();
    await db.resetEngine();
  };
  onTestFinished(close);
  return {
    runtime,
    tree,
    disk,
    asked,
    storage,
    add,
    close,
    rows: () => rows,
    // Waits up to five seconds, because rows follow the database and some of them come only after
    // a delay of the loader.
    shows: (...lines: string[]) => vi.waitFor(() => expect(rows.map(lineOf)).toEqual(lines), 5000),
    cut: (reason = "Network error: fs resource listing") => {
      failure = reason;
    },
    mend: () => {
      failure = null;
    },
  };
}

function entryOf(name: string): FsEntry {
  return name.endsWith("/") ? { name: name.slice(0, -1), type: "dir" } : { name, type: "file" };
}

/**
 * A closed folder at depth 1 gives "  + docs", and an open one at depth 2 that failed gives "    -
 * guide (unreachable)". Loading is left out, so that a state in passing does not upset the
 * expected lines.
 */
function lineOf({ depth, hasChildren, isExpanded, node }: DriveFlatRow): string {
  const sign = !hasChildren ? "" : isExpanded ? "- " : "+ ";
  return [
    "  ".repeat(depth),
    sign,
    node.name,
    node.fsStatus &&
      node.fsStatus !== "loading" &&
      ` (${node.fsUnavailableReason ?? node.fsStatus})`,
  ]
    .filter(Boolean)
    .join("");
}

test("folders open with what is in them, and close with all below", async () => {
  const { tree, shows } = await openDrive();
  await shows("+ Files");
  tree.toggleExpanded("files");
  await shows("- Files", "  + docs", "  a.txt", "  b.txt");
  // Written with "./" and a slash at the end, this must still mean the same folder as
  // "fs:files:docs".
  tree.toggleExpanded("fs:files:./docs/");
  tree.toggleExpanded("fs:files:docs/guide");
  // guide is open too, but its listing was read and is empty, so it has no sign.
  await shows("- Files", "  - docs", "    guide", "    plan.md", "  a.txt", "  b.txt");
  tree.toggleExpanded("files");
  await shows("+ Files");
  tree.toggleExpanded("files");
  // docs was open when Files closed, and is closed now: closing a folder forgets what was open
  // below it.
  await shows("- Files", "  + docs", "  a.txt", "  b.txt");
});

test("without the service, folders that were open show from the cache, and one that was not says why it can't", async () => {
  const { tree, shows, cut, mend, asked, runtime } = await openDrive();
  tree.toggleExpanded("files");
  tree.toggleExpanded("fs:files:docs");
  await shows("- Files", "  - docs", "    + guide", "    plan.md", "  a.txt", "  b.txt");
  cut();
  tree.toggleExpanded("fs:files:docs");
  tree.toggleExpanded("fs:files:docs");
  tree.toggleExpanded("fs:files:docs/guide");
  const cached = ["  a.txt", "  b.txt"];
  await shows("- Files", "  - docs", "    - guide (unreachable)", "    plan.md", ...cached);
  // docs was closed and opened again but is asked for once, since its cached listing is not stale.
  expect(asked).toEqual(["", "docs", "docs/guide"]);
  mend();
  tree.loader.retryFailed();
  await shows("- Files", "  - docs", "    guide", "    plan.md", ...cached);
  await runtime.drive.cache.fs.invalidateAll();
  // The first four requests are the three above and the retry of guide. Those after them come from
  // the invalidation and may run side by side, hence the sorting.
  await vi.waitFor(() => expect(asked.slice(4).sort()).toEqual(["", "docs", "docs/guide"]));
});

test.each([
  ["a storage that the service does not know", "not_found", "unreachable"],
  ["a computer that the service waits for", "computer_offline", "offline"],
])("%s yet is asked for again", async (_, reason, state) => {
  const { add, cut, mend, shows } = await openDrive();
  await shows("+ Files");
  // Set before the storage is added, so that the timer of the loader's retry is a fake one.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  cut(reason);
  await add({ id: "new", name: "New", type: "storage" });
  await shows("+ Files", `+ New (${state})`);
  mend();
  // The first retry is due after 1000 * 2 ** 0 = 1000 ms, and by now the service answers.
  vi.advanceTimersByTime(1000);
  await shows("+ Files", "+ New");
});

test("a folder comes back when the cache drops it before the tree has read it", async () => {
  const { asked, runtime, shows, tree } = await openDrive();
  tree.toggleExpanded("files");
  await shows("- Files", "  + docs", "  a.txt", "  b.txt");
  const load = runtime.fs.loadDirectory;
  // Loads the folder and drops it from the cache at once, the first time only. The second request
  // goes to the plain function.
  vi.spyOn(runtime.fs, "loadDirectory").mockImplementationOnce(async (...place) => {
    await load(...place);
    await runtime.drive.cache.fs.forgetDirectory(...place);
  });
  tree.toggleExpanded("fs:files:docs");
  await shows("- Files", "  - docs", "    + guide", "    plan.md", "  a.txt", "  b.txt");
  // The loader waits a second for the listing to arrive, finds nothing in the cache and asks for
  // docs once more.
  expect(asked).toEqual(["", "docs", "docs"]);
});

test("an open folder that is gone is not asked for again", async () => {
  const { tree, shows, disk, runtime } = await openDrive();
  tree.toggleExpanded("files");
  tree.toggleExpanded("fs:files:docs");
  await shows("- Files", "  - docs", "    + guide", "    plan.md", "  a.txt", "  b.txt");
  delete disk.docs;
  // The folder is missing both from its parent's listing and when it is asked for itself, as after
  // a real deletion.
  disk[""] = ["a.txt"];
  await runtime.drive.cache.fs.invalidateContainer("files");
  await shows("- Files", "  a.txt");
  // It must also leave the open keys, or it would be asked for as long as the tree is open.
  await vi.waitFor(() => expect([...tree.expansion.expandedKeys]).toEqual(["files"]));
});

test("each space has its open folders, also in the next window", async () => {
  const { tree, runtime, storage, close, shows } = await openDrive();
  tree.toggleExpanded("files");
  await shows("- Files", "  + docs", "  a.txt", "  b.txt");
  const space = runtime.space as { currentSpaceId: string };
  runInAction(() => {
    space.currentSpaceId = "other";
  });
  expect(tree.isExpanded("files")).toBe(false);
  // Saved for the other space. It must not replace what is open in "home", where the next window
  // begins.
  tree.toggleExpanded("elsewhere");
  await close();
  // The engine is a new one and only the storage is shared, so the open folders can come from
  // nowhere else.
  const next = await openDrive({ storage });
  await next.shows("- Files", "  + docs", "  a.txt", "  b.txt");
});

test("a change makes only those rows anew that differ", async () => {
  const { tree, rows, shows, disk, runtime } = await openDrive();
  disk.docs = ["b.md", "d.md"];
  tree.toggleExpanded("files");
  tree.toggleExpanded("fs:files:docs");
  await shows("- Files", "  - docs", "    b.md", "    d.md", "  a.txt", "  b.txt");
  // Holds the row objects themselves, so a row that was made anew is not found in it later, even
  // if it looks the same.
  const before = new Set(rows());
  // The order is mixed on purpose, since the tree sorts by itself. c.md lands between the others,
  // so b.md stays first and d.md last, and neither row has to change.
  disk.docs = ["c.md", "d.md", "b.md"];
  await runtime.drive.cache.fs.invalidateDirectory("files", "docs");
  await shows("- Files", "  - docs", "    b.md", "    c.md", "    d.md", "  a.txt", "  b.txt");
  const changed = rows().filter((row) => !before.has(row));
  expect(changed.map(({ node }) => node.name)).toEqual(["c.md"]);
});

test("names stand as the user sorts them, without what tools keep", async () => {
  const { tree, disk, shows } = await openDrive();
  disk[""] = ["b", "é", "A", ".env", "z/", "node_modules/", ".git/", "B2/"];
  tree.toggleExpanded("files");
  // Folders come first, then files, and case and accents do not split the alphabet: "A", "b", "é".
  // node_modules is hidden although it has no dot.
  await shows("- Files", "  + B2", "  + z", "  A", "  b", "  é");
  tree.toggleHiddenFiles();
  const all = ["  + .git", "  + B2", "  + node_modules", "  + z", "  .env", "  A", "  b", "  é"];
  await shows("- Files", ...all);
});

test("a directory that has more ends with a row that loads the next page", async () => {
  const { tree, disk, shows, rows, runtime } = await openDrive();
  disk[""] = ["b/", "a", "c", "…"];
  tree.toggleExpanded("files");
  await shows("- Files", "  + b", "  a", "  c", "  Load more…");
  // The page fails to load, and loadMore must cope with that: a rejection that got out would fail
  // the test at the await.
  const loadNextPage = vi.spyOn(runtime.fs, "loadNextPage").mockRejectedValue(new Error());
  await tree.loadMore(rows().at(-1) as DriveFlatRow);
  // The row stands for a directory, so the container and the path, here the top, have to be found
  // from it.
  expect(loadNextPage).toHaveBeenCalledExactlyOnceWith("files", "");
});

test.each([
  [{ connection_state: "online" }, "+ Work"],
  [{ connection_state: "offline" }, "Work (offline)"],
  [{ connection_state: "offline", lifecycle_operation: "stopped" }, "Work (offline)"],
  [{ connection_state: "offline", lifecycle_operation: "repairing" }, "Work (offline)"],
  [{ connection_state: "offline", lifecycle_operation: "waking" }, "Work (waking)"],
  [{ connection_state: "offline", lifecycle_operation: "unlinked" }, "Work (unlinked)"],
])("a folder of a computer with %j shows as %s", async (state, line) => {
  const { add, shows, asked } = await openDrive({ computer: { id: "laptop", ...state } });
  await add({
    id: "work",
    name: "Work",
    type: "mount",
    mount_path: "/home/anna",
    computer_id: "laptop",
  });
  // Without a computer_id there is no computer to ask, while the one below names a computer that
  // is not in the list.
  await add({ id: "lost", name: "Lost", type: "mount" });
  await add({ id: "old", name: "Old", type: "mount", mount_path: "/old", computer_id: "removed" });
  await shows("+ Files", "Lost (no-computer)", "Old (unlinked)", line);
  // The root of Files is always asked for, that of Work only when its computer is online.
  expect(asked).toHaveLength(state.connection_state === "online" ? 2 : 1);
});

test("a folder of a computer that sleeps opens once that is awake, which a click on it sees to", async () => {
  const computer = observable({
    id: "cloud",
    connection_state: "offline",
    lifecycle_operation: "stopped",
  });
  const { add, shows, runtime, tree } = await openDrive({ computer });
  const wake = vi.spyOn(runtime.computerSettings, "wakeIfAsleep");
  await add({ id: "site", name: "site", type: "mount", branch: "main", computer_id: "cloud" });
  await shows("+ Files", "site (offline)");
  // Showing the folder is not enough to wake a computer. That takes the click.
  expect(wake).not.toHaveBeenCalled();
  tree.toggleExpanded("site");
  expect(wake).toHaveBeenCalledExactlyOnceWith("cloud");
  runInAction(() => {
    computer.lifecycle_operation = "waking";
  });
  await shows("+ Files", "site (waking)");
  // Both fields change in one action, so the tree never sees the computer online and still waking.
  runInAction(() =>
    Object.assign(computer, { connection_state: "online", lifecycle_operation: "idle" }),
  );
  // The click before is remembered, so the folder stands open without another one.
  await shows("+ Files", "- site", "  + docs", "  a.txt", "  b.txt");
});

test("a name that is being typed stays in sight while its computer is gone", async () => {
  const computer = observable({ id: "laptop", connection_state: "online" });
  const { add, rows, shows, tree } = await openDrive({ computer });
  // Replaced so that the test can tell whether a rename was sent.
  const rename = vi.spyOn(tree.changes, "rename").mockResolvedValue();
  await add({ id: "work", name: "Work", type: "mount", mount_path: "/w", computer_id: "laptop" });
  await shows("+ Files", "+ Work");
  tree.toggleExpanded("work");
  await shows("+ Files", "- Work", "  + docs", "  a.txt", "  b.txt");
  tree.nameField.rename("fs:work:a.txt", "file");
  tree.nameField.update("half");
  runInAction(() => {
    computer.connection_state = "offline";
  });
  // By then the tree has heard of all that came before.
  await add({ id: "later", name: "Later", type: "folder" });
  // An offline folder would normally show no children. This one stays open with its cached rows
  // because the name field is in one of them.
  await shows("+ Files", "Later", "- Work (offline)", "  + docs", "  a.txt", "  b.txt");
  expect(tree.nameField.isInSight).toBe(true);
  await tree.nameField.finish();
  // Finishing warns and keeps what was typed, so the user can try again later.
  expect([tree.warning.message, tree.nameField.value]).toEqual([
    "The computer is offline.",
    "half",
  ]);
  expect(rename).not.toHaveBeenCalled();
  tree.nameField.cancel();
  await shows("+ Files", "Later", "Work (offline)");
  // The rows are Files, Later and Work, so index 2 is the folder whose computer is offline.
  const { items } = tree.commands.menuOf(rows()[2] as DriveFlatRow, []);
  expect(items).toContainEqual(expect.objectContaining({ id: "newFolder", enabled: false }));
});

test("the files of a repository are asked for once it has been fetched", async () => {
  const computer = { id: "office", connection_state: "online" };
  const { add, shows, asked, runtime } = await openDrive({ computer });
  // A repository without a branch counts as still being cloned, and one with a sync_error as not
  // synced. Neither is asked for its files.
  const repo = { type: "mount", repo_url: "https://code.test/site.git", computer_id: "office" };
  await add({ id: "site", name: "site", ...repo });
  await add({ id: "wrong", name: "wrong", ...repo, sync_error: "not found" });
  await shows("+ Files", "site (cloning)", "wrong (not-synced)");
  expect(asked).toHaveLength(1);
  // The branch is what tells that the clone is there. Setting it in the database is enough for the
  // tree to ask for the root.
  await runtime.db.execute("UPDATE drive_items SET branch = 'main' WHERE id = 'site'");
  await shows("+ Files", "+ site", "wrong (not-synced)");
  expect(asked).toHaveLength(2);
});

test("items lie in their folders, and those that are pinned above the tree", async () => {
  const { add, shows, tree, runtime } = await openDrive();
  await add({ id: "docs", name: "Docs", type: "folder" });
  // Both paths are given here, since the defaults of add would put the folder at the top.
  await add({
    id: "inner",
    name: "Inner",
    type: "folder",
    path: "Docs/Inner",
    parent_path: "Docs/",
  });
  await add({ id: "shop", name: "Shop", type: "app" });
  await add({ id: "old", name: "Old", type: "folder", deleted_at: 1 });
  tree.toggleExpanded("docs");
  // Old is left out because it has a deleted_at, and the app stands before folders and storages.
  await shows("Shop", "- Docs", "  Inner", "+ Files");
  runtime.panes.sidebarPins.pinConfig(
    { type: "app", appId: "shop", appName: "Shop", spaceId: "home" },
    "Shop",
  );
  // Once pinned, the app leaves the tree, so it does not show twice.
  await shows("- Docs", "  Inner", "+ Files");
});

test("an app shows its files while the user browses them", async () => {
  const { add, shows, tree } = await openDrive();
  await add({ id: "shop", name: "Shop", type: "app" });
  await shows("Shop", "+ Files");
  tree.expansion.toggleBrowseFiles("shop");
  await shows("- Shop", "  + docs", "  a.txt", "  b.txt", "+ Files");
  tree.toggleExpanded("fs:shop:docs");
  tree.expansion.toggleBrowseFiles("shop");
  await shows("Shop", "+ Files");
  // Ending the browsing also closes the folders that were opened in the app.
  expect(tree.expansion.expandedKeys).toEqual(new Set());
});

test("the row of the file that is open is selected, unless the user selects another one first", async () => {
  const { tree, shows, runtime } = await openDrive();
  const { sidebarPins, work } = runtime.panes;
  sidebarPins.tabs.select("drive");
  work.setVisible(true);
  const open = (filePath: string) => work.tabs.openFile(filePath, "home", undefined, "files");
  open("docs/plan.md");
  await shows("- Files", "  - docs", "    + guide", "    plan.md", "  a.txt", "  b.txt");
  const selected = () => tree.selection.selectedIdsArray;
  await vi.waitFor(() => expect(selected()).toEqual(["fs:files:docs/plan.md"]));
  open("docs/guide/.hidden");
  // The hidden file has no row, so the closest folder above it that has one is selected.
  await vi.waitFor(() => expect(selected()).toEqual(["fs:files:docs/guide"]));

  // No listing has new.txt yet, so there is no row to select, and the user picks a.txt meanwhile.
  open("new.txt");
  tree.selection.select("fs:files:a.txt");
  await runtime.drive.cache.fs.addEntries("files", "", [{ name: "new.txt", type: "file" }]);
  const inFiles = ["  a.txt", "  b.txt", "  new.txt"];
  await shows("- Files", "  - docs", "    guide", "    plan.md", ...inFiles);
  // The row of the open file has come by now, but the user's choice stands. Leaving the drive tab
  // and coming back does not change that either.
  expect(selected()).toEqual(["fs:files:a.txt"]);
  sidebarPins.tabs.select("chats");
  sidebarPins.tabs.select("drive");
  expect(selected()).toEqual(["fs:files:a.txt"]);
});

test("a file in a pinned folder is selected there, whatever the sidebar shows", async () => {
  const { add, tree, shows, runtime } = await openDrive();
  const { sidebarPins, work } = runtime.panes;
  await add({ id: "work", name: "Work", type: "folder" });
  // Puts the storage inside Work, so the file can be reached through the pinned folder.
  const place = { path: "Work/Notes", parent_path: "Work/" };
  await add({ id: "notes", name: "Notes", type: "storage", ...place });
  await shows("+ Files", "+ Work");
  const folder = { type: "drive-folder", spaceId: "home", driveItemId: "work" } as const;
  sidebarPins.pinConfig({ ...folder, path: "Work" }, "Work");
  work.setVisible(true);
  work.tabs.openFile("docs/plan.md", "home", undefined, "notes");
  // A pinned folder has a selection of its own, apart from that of the main tree.
  const { selection } = tree.pinnedFolder("work");
  const selected = ["fs:notes:docs/plan.md"];
  await vi.waitFor(() => expect(selection.selectedIdsArray).toEqual(selected), 5000);
  // The file is marked in one place: the main tree selects nothing.
  expect(tree.selection.hasSelection).toBe(false);
});
