/*
 * Checks the state behind the commit dialog through a real `GitStore` on a test runtime: ticked
 * files, merges and rebases, kept messages and the suggested sync. The tests play the service by
 * setting `files` or calling `takeStatus`, and play the synced row by patching it. They then read
 * `checked` or `overlayProps`, so the computed values and the reactions to a changed row are
 * tested together.
 */
import { observable, runInAction } from "mobx";
import { expect, test } from "vitest";
import type { SqlRow } from "../../../sync/engine.ts";
import type { ChangedFile } from "../../../types/changed-files.ts";
import { storageOfWindows } from "../../ground/unsent/testing.ts";
import { memoryStorage, testRuntime } from "../../testing.ts";
import type { FileTab } from "../open-file/tab/file-tab.ts";
import { GitStore } from "./git-store.ts";

function repositories(...rows: SqlRow[]) {
  // Not deep, so the rows stay plain objects and only a new array is noticed. That is why `change`
  // replaces the array instead of writing into a row.
  const data = observable({ activeRawRows: rows }, {}, { deep: false });
  const storage = memoryStorage();
  const openDialog = (itemId = "repo") => {
    const git = new GitStore(testRuntime({ drive: { data } as never }, { storage }));
    git.openCommitModal(itemId);
    return git;
  };
  const change = (patch: SqlRow) =>
    runInAction(() => {
      data.activeRawRows = data.activeRawRows.map((row) => ({ ...row, ...patch }));
    });
  return { openDialog, change };
}

const files = (...paths: string[]): ChangedFile[] => paths.map((path) => ({ path, status: "M" }));

/**
 * The form in which a row records its changed files. Without `markers` the key `c` is missing, as
 * JSON leaves out undefined.
 */
const recorded = (status: string, markers?: number) =>
  JSON.stringify([{ s: status, p: "a.txt", c: markers }]);

test("a new list keeps what the user has left out, and takes what is new along", () => {
  const { commit } = repositories({ id: "repo" }).openDialog();
  runInAction(() => {
    commit.files = files("a", "b");
  });
  commit.toggleFile("a");
  // The entry of `b` is held to show that ticking `a` twice gives back the very same object, not
  // an equal one.
  const [, before] = commit.overlayProps.files;

  expect(commit.overlayProps.files.map(({ staged }) => staged)).toEqual([false, true]);
  commit.toggleFile("a");
  expect(commit.overlayProps.files[1]).toBe(before);
  commit.toggleFile("a");
  // `a` is the one exception while new files are taken, so `c` comes in ticked and `a` stays out.
  runInAction(() => {
    commit.files = files("a", "b", "c");
  });
  expect([...commit.checked]).toEqual(["b", "c"]);
  // With 2 of 3 ticked this takes all; with 3 of 3 the next call leaves all out.
  commit.toggleAll();
  expect(commit.checked.size).toBe(3);
  commit.toggleAll();
  expect(commit.checked.size).toBe(0);
});

test("once all are left out, what comes later stays out too, also when the dialog opens again", () => {
  const { commit } = repositories({ id: "repo" }).openDialog();
  const list = (...paths: string[]) => runInAction(() => (commit.files = files(...paths)));
  // Both ways must end alike: the toggle that empties the selection also stops new files from
  // being taken.
  const leaveAllOut = [
    () => commit.toggleAll(),
    // One after the other, as a selection of all does.
    () => commit.files?.forEach(({ path }) => void commit.toggleFile(path)),
  ];
  for (const leaveOut of leaveAllOut) {
    list("a", "b");
    leaveOut();
    // Now `a` is the exception that is in, so `.env.local` has to stay out.
    commit.toggleFile("a");
    list("a", "b", ".env.local");
    expect([...commit.checked]).toEqual(["a"]);
    // The commit forgets the exception for `a`, and a reset to the same repository keeps the rest.
    // So `a` is out too when it is listed again.
    commit.onCommitted("repo", "", ["a"]);
    commit.reset("repo");
    list("a", "b");
    expect([...commit.checked]).toEqual([]);
    // Takes all again, so that the second way starts from the same state as the first.
    commit.toggleAll();
  }
});

test("files of the repository that are open and not saved are named", () => {
  const runtime = testRuntime({ drive: { data: { activeRawRows: [] } } as never });
  const { commit } = new GitStore(runtime);
  commit.reset("repo");
  // Both containers hold an unsaved file of the same path, but only that of the open repository
  // counts.
  for (const containerId of ["repo", "other"]) {
    const config = { type: "file", spaceId: "home", containerId, filePath: "a.txt" } as const;
    const { content } = runtime.panes.navigation.openResource({ config }) as FileTab;
    content.setText("typed");
  }
  expect(commit.overlayProps.unsavedFiles).toEqual(["a.txt"]);
});

test("what was listed during a rebase goes as that ends", () => {
  const row = { id: "repo", uncommitted_files: recorded("UU", 1) };
  const { change, openDialog } = repositories(row);
  const { commit } = openDialog();
  runInAction(() => {
    commit.files = [{ path: "a.txt", status: "UU" }];
  });
  change({ uncommitted_files: null });
  // `verified` shows that the list is now known to be empty: with `files` back at null it would be
  // false.
  expect(commit.overlayProps).toMatchObject({ bodyMode: "changes", files: [], verified: true });
});

test("a rebase shows until it has ended, and only what is under way can be aborted", () => {
  const conflict = recorded("UU", 1);
  const { change, openDialog } = repositories({ id: "repo", uncommitted_files: conflict });
  const { commit } = openDialog();
  const shown = () => {
    const { bodyMode, operation, syncDropdownActions } = commit.overlayProps;
    return [bodyMode, operation, syncDropdownActions[0]?.type];
  };
  // As a stash leaves it.
  expect(shown()).toEqual(["conflicts", null, "fetch"]);
  change({ git_operation: "rebase" });
  expect(shown()).toEqual(["conflicts", "rebase", "abort-merge"]);
  change({ uncommitted_files: recorded("M") });
  // The body follows the conflicts, and the menu follows the operation. Without conflicts a rebase
  // shows the changes, unlike a merge, yet can still be aborted.
  expect(shown()).toEqual(["changes", "rebase", "abort-merge"]);
  change({ git_operation: null });
  expect(shown()).toEqual(["changes", null, "fetch"]);
});

test("a message waits for its commit, with its repository, in all windows and later pages", () => {
  const { openWindow, tellAll } = storageOfWindows();
  const open = () =>
    openWindow((storage) => {
      const runtime = testRuntime(
        { session: { user: { id: "ada" } }, drive: { data: { activeRawRows: [] } } as never },
        { storage },
      );
      return { runtime, git: new GitStore(runtime) };
    }).git;
  const [git, other] = [open(), open()];
  for (const one of [git, other]) one.openCommitModal("repo");
  git.commit.setMessage("Mend the door");
  tellAll();

  expect(other.commit.message).toBe("Mend the door");
  git.openCommitModal("elsewhere");
  expect(git.commit.message).toBe("");
  git.openCommitModal("repo");
  expect(git.commit.message).toBe("Mend the door");
  // The commit is made in the other window, and the draft has to go in this one too.
  other.commit.onCommitted("repo", "Mend the door", []);
  tellAll();
  expect(git.commit.message).toBe("");
});

test("a conflict counts as solved by the newest check", () => {
  const { change, openDialog } = repositories({ id: "repo", uncommitted_files: null });
  const { commit } = openDialog();
  const conflict = { path: "a.txt", status: "UU", conflictMarkerCount: 2 };
  commit.takeStatus("repo", { files: [conflict], operation: "merge" });

  expect(commit.overlayProps).toMatchObject({
    bodyMode: "conflicts",
    conflictFiles: [conflict],
    allConflictsResolved: false,
    syncDropdownActions: [{ type: "abort-merge" }],
  });
  // The row now records 0 markers. The earlier answer with 2 must give way to it, or the conflict
  // would still count as open.
  change({ uncommitted_files: recorded("UU", 0) });
  expect(commit.allConflictsResolved).toBe(true);
  // In another window, or by a terminal.
  change({ uncommitted_files: null });
  expect(commit.overlayProps.bodyMode).toBe("changes");
});

// Being behind decides first, so 2 ahead and 3 behind asks for a pull. The last row records 1 file
// but counts 2, so its list is held back as a part.
test.each([
  [{ commits_ahead: 2, commits_behind: 3 }, "pull"],
  [{ commits_ahead: 2, commits_behind: 0 }, "push"],
  [{ uncommitted_files: "no JSON" }, "fetch"],
  // Too many for the row. A commit of those that it has would leave out the rest.
  [{ uncommitted_files: recorded("M"), uncommitted_count: 2 }, "fetch"],
])("the row %j asks for a %s", (row, mode) => {
  const { commit } = repositories({ id: "repo", ...row }).openDialog();
  expect(commit.overlayProps).toMatchObject({ verified: false, files: [], syncAction: { mode } });
});
