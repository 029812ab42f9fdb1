/*
 * Drives a real GitStore against a made-up computer and service, and compares what reaches the
 * service and what the dialog, branch list or toasts then show. `repository` builds both sides
 * around one database row: commands to the computer take 50 ms of fake time, while calls to the
 * service are noted in `asked` and answered from `answers`. A test changes `computer`, the row or
 * an answer in mid-course, moves the clock, and looks again. The last tests call the failure texts
 * directly, without a store.
 */
import { observable, runInAction } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { SqlRow } from "../../../sync/engine.ts";
import { testRuntime } from "../../testing.ts";
import { pullFailureText, pushFailureText } from "./git-failures.ts";
import { GitStore } from "./git-store.ts";

// The store checks an open dialog every two seconds and the computer takes 50 ms for a command, so
// each test moves the clock by hand and can stop between two steps.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A repository whose computer lists `files`, and a service that does as `answers` say. */
function repository(row: SqlRow = {}, answers: Record<string, (...args: never[]) => unknown> = {}) {
  // With `deep: false` only the replacement of the array is observed. A row changed in place would
  // set off no reaction in the store.
  const data = observable({ activeRawRows: [] as SqlRow[] }, {}, { deep: false });
  const setRow = (patch: SqlRow) =>
    runInAction(() => {
      // The first call finds no row, and spreading undefined adds nothing. Later calls lay the
      // patch over the one row there is, so a patch with another `id` makes "repo" vanish.
      const [before] = data.activeRawRows;
      data.activeRawRows = [{ ...before, ...patch }];
    });
  setRow({ id: "repo", checkout_computer_id: "pc", checkout_path: "/repo", ...row });

  const computer = {
    files: ["a.txt", "b.txt"],
    /** As git lists commits that no branch has. */
    looseCommits: "",
    isOff: false,
    commands: [] as string[],
  };
  const exec = async (_: string, command: string) => {
    // The command is noted before the wait, but `isOff`, `files` and `looseCommits` are read after
    // it. What a test changes during those 50 ms therefore already counts for a command under way.
    computer.commands.push(command);
    await new Promise((resolve) => setTimeout(resolve, 50));
    if (computer.isOff) throw new Error("The computer is offline.");
    if (command.includes("'--not'")) {
      return { stdout: computer.looseCommits, stderr: "", exitCode: 0 };
    }
    const isStatus = command.includes("'status'");
    // Status entries have the form that `parseStatus` cuts up: " M a.txt" gives status "M" from
    // the first two characters and the path from the fourth on. Any other command gets its own
    // text back as output, so a test can tell from a diff which file was asked for.
    const stdout = isStatus ? computer.files.map((path) => ` M ${path}\0`).join("") : command;
    return { stdout, stderr: "", exitCode: 0 };
  };
  // Only `readLast` can hit: `read` answers null each time, and `write` drops its fourth argument.
  // The store must therefore ask the computer anew, but may show the last known value until it
  // answers. Both sides join id, kind and key in the same order, or nothing would be found.
  const cached = new Map<string, unknown>();
  const cache = {
    git: {
      read: async () => null,
      readLast: async (...key: string[]) => cached.get(key.join()) ?? null,
      write: async (id: string, kind: string, key: string, _: string, value: unknown) =>
        void cached.set([id, kind, key].join(), value),
      invalidateKinds: async () => {},
    },
    fs: { invalidateContainer: async () => {} },
  };
  const asked: unknown[] = [];
  const api = new Proxy(
    {},
    {
      get:
        (_, name: string) =>
        async (_space: string, _item: string, ...rest: unknown[]) => {
          // Status calls stay out of `asked`, because opening the dialog and each tick of the
          // timer make them, and the list would then depend on how much time has passed. The space
          // and the repository are left out of each entry as well.
          if (name !== "gitStatus") asked.push([name, ...rest]);
          // A method without an answer gives an empty object, which `pull`, for one, takes as a
          // success without conflicts. Since this function is async, an answer that throws becomes
          // a rejected promise, as a failed request would.
          return (answers[name] as ((...args: unknown[]) => unknown) | undefined)?.(...rest) ?? {};
        },
    },
  );
  const runtime = testRuntime({
    computer: { exec },
    computerSettings: { computerMap: new Map() },
    drive: {
      cache,
      data: Object.assign(data, { repositoryRows: [], driveItemNameMap: new Map() }),
      tree: null,
    } as never,
    space: { currentSpaceId: "space" },
  });
  const store = new GitStore(runtime, api as never);
  // One second covers a run of several 50 ms commands, yet is shorter than the two seconds between
  // checks, so a single settle after opening brings no tick of the timer.
  const settle = () => vi.advanceTimersByTimeAsync(1000);
  return { asked, computer, runtime, setRow, settle, store };
}

function refuse(message: string) {
  return () => {
    throw new Error(message);
  };
}

test("a commit has what is ticked, and leaves what was written meanwhile", async () => {
  const { asked, computer, settle, store } = repository();
  store.openCommitModal("repo");
  await settle();
  const { commit } = store;
  // Files start out ticked, so this takes a.txt out of the commit and leaves b.txt.
  commit.toggleFile("a.txt");
  commit.setMessage(" Mend the door ");

  const committed = store.commitFromModal();
  expect(commit.overlayProps).toMatchObject({
    committing: true,
    syncAction: { busy: true, displayLabel: "Fetch" },
  });
  // The repository is already in `committingIds`, so this second call ends without a request.
  // `asked` below would otherwise hold two commits.
  void store.commitFromModal();
  computer.files = ["a.txt"];
  await committed;
  expect(asked).toEqual([["gitCommit", "Mend the door", ["b.txt"]]]);
  expect(commit.overlayProps).toMatchObject({ message: "", committing: false });
  // The file left out stays unticked after the list is read again, which is why it has to be
  // toggled before the next commit.
  expect(commit.overlayProps.files).toEqual([{ path: "a.txt", status: "M", staged: false }]);

  commit.toggleFile("a.txt");
  commit.setMessage("Paint it");
  const next = store.commitFromModal();
  // The message was read when the commit began. Only that text is cleared afterwards, so what is
  // typed meanwhile survives.
  commit.setMessage("Paint it, and the wall");
  await next;
  expect(commit.message).toBe("Paint it, and the wall");
});

test("a refused commit keeps message and files, and says why", async () => {
  const { runtime, settle, store } = repository({}, { gitCommit: refuse("hook declined") });
  store.openCommitModal("repo");
  await settle();
  store.commit.setMessage("Mend the door");
  await store.commitFromModal();
  await settle();

  const { error, files, message } = store.commit.overlayProps;
  expect([error, files.length, message]).toEqual(["hook declined", 2, "Mend the door"]);
  // The dialog closes before the refusal arrives. With no dialog to show the reason, it has to
  // turn up in a toast.
  const late = store.commitFromModal();
  store.closeCommitModal();
  await late;
  expect(runtime.toast.messages[0]).toMatchObject({ description: "hook declined" });
});

test("the dialog shows what is known before the computer has answered", async () => {
  const { computer, settle, store } = repository();
  store.openCommitModal("repo");
  expect(store.commit.overlayProps.verified).toBe(false);
  await settle();
  store.closeCommitModal();

  computer.isOff = true;
  store.openCommitModal("repo");
  // After 10 ms no command has been answered, so list, selection and diff can only come from what
  // the first opening left in the cache.
  await vi.advanceTimersByTimeAsync(10);
  const { diff, diffLoading, files, selectedFile } = store.commit.overlayProps;
  expect([files.length, selectedFile, diffLoading]).toEqual([2, "a.txt", false]);
  expect(diff).toContain("a.txt");
  await settle();
  // The failure is shown beside the remembered diff and does not replace it.
  expect(store.commit.overlayProps).toMatchObject({ error: "The computer is offline.", diff });
});

test("an open dialog follows what somebody else commits, and goes with its repository", async () => {
  const { computer, setRow, settle, store } = repository({ commit_hash: "1" });
  store.openCommitModal("repo");
  await settle();
  computer.files = ["b.txt"];
  // A new commit hash in the row is the sign that somebody else has committed; the store watches
  // the row's recorded state and reads the files again.
  setRow({ commit_hash: "2" });
  await settle();
  expect(store.commit.overlayProps.files.map(({ path }) => path)).toEqual(["b.txt"]);
  // No row has the id "repo" any more, so the recorded state turns null and the dialog closes.
  setRow({ id: "another" });
  expect(store.commitModalItemId).toBeNull();
});

test("an open dialog lists what another program changes", async () => {
  const status = { files: [] as object[], operation: null };
  const { computer, settle, store } = repository({}, { gitStatus: () => status });
  computer.files = [];
  store.openCommitModal("repo");
  await settle();
  computer.files = ["lib/c.txt"];
  status.files = [{ path: "lib/c.txt", status: "M" }];
  // The row does not change here, so only the timer can notice. 2500 ms after the first second
  // reach 3500, which includes the tick at 2000 but not the one at 4000, and leaves time to read
  // again.
  await vi.advanceTimersByTimeAsync(2500);
  expect(store.commit.overlayProps.files.map(({ path }) => path)).toEqual(["lib/c.txt"]);
});

test("of files that are passed by a held key, only the last one is read", async () => {
  const { computer, settle, store } = repository();
  computer.files = Array.from({ length: 30 }, (_, index) => `${index}.txt`);
  store.openCommitModal("repo");
  await settle();
  // Forgets the commands of the opening, so that the count below covers the key presses only.
  computer.commands.length = 0;
  for (const path of computer.files) {
    store.selectFile(path);
    // Files pass every 30 ms, faster than the 50 ms of one command. Reading each would take at
    // least 30 commands, far above the limit of five.
    await vi.advanceTimersByTimeAsync(30);
  }
  await settle();

  expect(store.commit.overlayProps.diff).toContain("'29.txt'");
  expect(computer.commands.length).toBeLessThan(6);
});

test("conflicts are looked at until they are solved, and only then committed", async () => {
  const conflict = { path: "a.txt", status: "UU", conflictMarkerCount: 2 };
  const status = { files: [conflict], operation: "merge" };
  const { asked, settle, store } = repository(
    { commits_behind: 1 },
    { gitPull: () => ({ kind: "conflicts", conflicts: [conflict] }), gitStatus: () => status },
  );
  store.openCommitModal("repo");
  await store.pull("repo");
  await store.merges.commit();
  // Two conflict markers are left, so the commit of the merge has not reached the service.
  expect(asked).toEqual([["gitPull"]]);

  status.files = [{ ...conflict, conflictMarkerCount: 0 }];
  await vi.advanceTimersByTimeAsync(2500);
  expect(store.commit.overlayProps.allConflictsResolved).toBe(true);
  // The service's answer to `gitCommitMerge` changes nothing by itself, so the test empties the
  // list beforehand, as it would stand after the commit.
  status.files = [];
  await store.merges.commit();
  await settle();
  expect(asked.at(-1)).toEqual(["gitCommitMerge"]);
  expect(store.commit.overlayProps.bodyMode).toBe("changes");
});

/**
 * Git puts a tab before each file name, and `filesInTheWayText` finds them by it; "Aborting" has
 * none and is not taken for a file.
 */
const inTheWay = (step: string, ...files: string[]) =>
  `error: Your local changes to the following files would be overwritten by ${step}:\n\t${files.join("\n\t")}\nAborting`;

test("with uncommitted changes a switch asks first, and says when they are in the way", async () => {
  const { asked, settle, store } = repository(
    { branch: "main", uncommitted_count: 1 },
    { gitSwitchBranch: refuse(inTheWay("checkout", "a.txt")) },
  );
  void store.loadBranches("repo");
  await settle();
  void store.switches.switchTo("repo", "feature/x");
  await settle();
  expect(asked).toEqual([]);
  expect(store.branches.switchConfirm).toMatchObject({ branch: "feature/x", hasChanges: true });

  await store.switches.confirm();
  // The third argument would name a new branch for loose commits; there are none here, so it is
  // undefined.
  expect(asked).toEqual([["gitSwitchBranch", "feature/x", undefined]]);
  expect(store.branches).toMatchObject({
    itemId: "repo",
    switching: null,
    error:
      "Commit or discard your changes before switching branches: a.txt. You can ask Tovane to discard them.",
  });
});

test("a switch names the commits that no branch has, and can keep them on a new one", async () => {
  const { asked, computer, settle, store } = repository({ branch: "HEAD" });
  // The fields stand in the order of `parseHistory`: full hash, short hash, author, seconds,
  // subject.
  computer.looseCommits = ["4f1c", "4f", "Ada", "1", "Mend the door"].join("\x1f");
  void store.switches.switchTo("repo", "main");
  await settle();
  expect(asked).toEqual([]);
  expect(store.branches.switchConfirm?.looseCommits).toMatchObject([{ subject: "Mend the door" }]);
  // The list stays for what may come of it.
  expect(store.branches.switching).toBe("main");
  await store.switches.confirm("kept-4f");
  expect(asked).toEqual([["gitSwitchBranch", "main", "kept-4f"]]);
});

test("a chosen side replaces what somebody has made of the file only after a question", async () => {
  const picture = { path: "a.png", status: "UU", conflictMarkerCount: 1 };
  const status = { files: [picture], operation: "merge" };
  const { asked, computer, settle, store } = repository(
    {},
    {
      gitPull: () => ({ kind: "conflicts", conflicts: [picture] }),
      gitSolve: ({ replacesEdits }: { replacesEdits: boolean }) =>
        replacesEdits ? "solved" : "edited",
      gitStatus: () => status,
      gitVersion: () => new Blob(["picture"]),
    },
  );
  computer.files = ["a.png"];
  store.openCommitModal("repo");
  await settle();
  await store.pull("repo");
  await settle();
  const { diffPicture, outcome, versions } = store.commit.overlayProps;
  expect([diffPicture, outcome?.text]).toEqual([
    expect.stringMatching(/^blob:/),
    "1 file has conflicts",
  ]);
  expect(versions).toEqual(["ours", "theirs"]);
  // Without `replacesEdits` the service answers "edited" and the store turns that into a question.
  // Confirming sends the same side again, now with leave to replace.
  await store.merges.solve("theirs");
  expect(store.merges.solveConfirm).toMatchObject({ path: "a.png", solution: "theirs" });
  status.files = [{ ...picture, conflictMarkerCount: 0 }];
  await store.merges.confirmSolve();
  expect(asked.at(-1)).toMatchObject(["gitSolve", { solution: "theirs", replacesEdits: true }]);
  expect(store.commit.overlayProps.allConflictsResolved).toBe(true);
});

test("what comes of a fetch is told in the dialog, or else in a toast", async () => {
  const { runtime, settle, store } = repository(
    {},
    {
      gitStatus: () => ({ ahead: 1, behind: 2, files: [], operation: null }),
      gitPull: refuse("no"),
    },
  );
  await store.fetch("repo");
  const text = "2 commits to pull, 1 commit to push";
  // Two commits are behind, so the toast offers a pull; with none behind it would have no button.
  expect(runtime.toast.messages).toMatchObject([{ message: text, actions: [{ label: "Pull" }] }]);
  store.openCommitModal("repo");
  await settle();
  await store.fetch("repo");
  expect(store.commit.overlayProps.outcome).toEqual({ text, hasFailed: false });
  await store.pull("repo");
  expect(store.commit.overlayProps).toMatchObject({
    outcome: { text: "Failed to pull", hasFailed: true },
    error: "no",
  });
  // The earlier toast is gone by now, and neither the second fetch nor the failed pull has added
  // one, since the open dialog tells of both.
  expect(runtime.toast.messages).toEqual([]);
});

test("a switch that fails is told of, also when the list was closed meanwhile", async () => {
  const { runtime, settle, store } = repository({}, { gitSwitchBranch: refuse("no such ref") });
  void store.loadBranches("repo");
  await settle();
  const switching = store.switches.switchTo("repo", "feature/x");
  // A command takes 50 ms, so after 20 the switch is still under way when the list closes.
  await vi.advanceTimersByTimeAsync(20);
  store.branches.close();
  await settle();
  await switching;
  expect(runtime.toast.messages).toMatchObject([{ message: "no such ref" }]);
});

test("nothing is pushed before what is new at the remote was pulled", async () => {
  const { asked, store } = repository({ commits_behind: 1 });
  // The row alone decides this: `push` returns before any request, so no time has to pass.
  // `itemId` is set only for this reason, to tell which repository needs the pull.
  await store.push("repo");
  expect(asked).toEqual([]);
  expect(store.pushFailure).toMatchObject({
    message: expect.stringContaining("Try pulling before pushing"),
    itemId: "repo",
  });
});

test("a refused pull names the files that are in the way, but not all of a thousand", () => {
  const files = ["1", "2", "3", "4", "5", "6", "7"];
  // Of seven names the first five are written out, and 7 - 5 = 2 go into "and 2 more".
  expect(pullFailureText(inTheWay("merge", ...files))).toBe(
    "Commit or discard your changes before pulling: 1, 2, 3, 4, 5, and 2 more. You can ask Tovane to discard them.",
  );
  // Turns the message into the one about untracked files. Discarding changes would not help there,
  // so the advice is to rename.
  const ignored = inTheWay("merge", ".env").replace(
    "Your local changes to the following",
    "The following untracked working tree",
  );
  expect(pullFailureText(ignored)).toMatch(/as yours: \.env\. Rename yours first/);
  expect(pullFailureText("fatal: not now")).toBe("fatal: not now");
});

// Several messages fit more than one pattern, so these cases also hold the order of the checks.
// "Could not read from remote repository" goes on to speak of access rights, but must be taken as
// a lost connection first. "VS403654" and "PROJ-1403" contain 403 without "error: " before it, so
// they are no refused login and git's own text stays. `%j` keeps line breaks in a test's title
// escaped.
test.each([
  ["! [rejected] main -> main (fetch first)", "Try pulling before pushing"],
  ["remote: error: GH006: Protected branch update failed", "This branch is protected"],
  ["fatal: Authentication failed for 'https://code.test'", "rejected your credentials"],
  [
    "remote: Visit https://code.test/sso        \nfatal: unable to access 'https://code.test/': The requested URL returned error: 403",
    "try again.\nVisit https://code.test/sso",
  ],
  ["! [remote rejected] PROJ-1403 -> PROJ-1403 (VS403654: a secret)", "(VS403654: a secret)"],
  ["remote: error: GH007: It would publish a private email", "email\nYou can ask Tovane"],
  ["this exceeds the remote's file size limit", "too large for the remote"],
  ["GH008: Your push referenced an unknown Git LFS object", "Git LFS, which is not supported"],
  ["fatal: The current branch x has no upstream branch.", "does not have an upstream"],
  [
    "fatal: Could not read from remote repository.\n\nPlease make sure you have the correct access rights",
    "check your connection",
  ],
  [
    "ssh: Could not resolve hostname code.test: Name or service not known\nfatal: Could not read from remote repository.\n\nPlease make sure you have the correct access rights",
    "check your connection",
  ],
  ["  something else ", "something else"],
  ["", "couldn't push your commits"],
])("a push that is refused with %j", (message, text) => {
  expect(pushFailureText(message)).toContain(text);
});
