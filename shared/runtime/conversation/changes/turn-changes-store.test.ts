/*
 * Runs the turn changes store on test devices against a test service: an agent writes files, the
 * tests keep or undo them, and the review list is compared with the file contents at the service.
 * The setup opens a page and hands out helpers bound to it. A turn is over for a test only when
 * the device knows both its reply and its recorded paths, so pending rows can be read straight
 * after it. What follows from a later sync is polled for instead.
 */
import { autorun } from "mobx";
import { expect, onTestFinished, test, vi } from "vitest";
import { TestThread } from "#platform/service/conversation/testing.ts";
import { until } from "#platform/sync-engine/testing.ts";
import { startConversation } from "../../../../tests/helpers/thread-device.ts";
import { ROOT_PAGE_SIZE } from "../../../sync/definitions/heads.ts";
import type { RestoreOptions } from "./change-backends.ts";
import type { TurnChange } from "./turn-change.ts";
import { TurnChangesStore } from "./turn-changes-store.ts";

/**
 * One step for a /play script. The fields of `place`, such as a computerId, are spread last and so
 * win over the others.
 */
const write = (path: string, content: string, place: object = {}) => ({
  tool: "fs",
  input: { action: "write", path, content, ...place },
  ms: 0,
});

/** A thread that is open on a device, and the files of its space at the service. */
async function startReview() {
  const { openDevice, remote, workUntil } = await startConversation();
  const error = vi.fn();

  async function openPage() {
    const device = await openDevice({ toast: { error } });
    device.runtime.adoptChanges(TurnChangesStore);
    const { changes, computerSettings } = device.runtime;
    changes.init();
    // Registered for each page, so a test that opens a second one has both closed at its end.
    onTestFinished(() => {
      changes.close();
      computerSettings.close();
    });
    return { device, changes, thread: await device.open() };
  }

  const page = await openPage();
  const { changes } = page;
  const rows = () => page.thread.fileReview.rows;
  return {
    ...page,
    ...{ remote, error, openPage, workUntil, rows },
    listed: () => rows().map((row) => row.fileName),
    /** Has the agent do something, and answers the id of its reply once the device knows it. */
    async turn(...steps: object[] | [string]) {
      // A lone string is posted as it stands, which is how the mock commands are sent; step
      // objects go out together as one /play script.
      const [text] = steps;
      await remote.finish(
        remote.post(typeof text === "string" ? text : `/play ${JSON.stringify(steps)}`),
      );
      const id = String(remote.replies.at(-1)?.id);
      // Counts the paths of every thread, because the list on the device is not limited to this
      // thread either. The wait below compares the two numbers, so a filter on one side alone
      // would keep it from ending.
      const [recorded] = remote.service.select("SELECT count(*) AS count FROM turn_change_paths");
      await until(
        () =>
          changes.turnChangePaths.length === recorded?.count &&
          page.thread.view.messages.at(-1)?.id === id &&
          !page.thread.display.turnStatus.isStreaming,
      );
      return id;
    },
    undoAll: (threadId = remote.id, options?: RestoreOptions) =>
      changes.restoreAll(changes.pendingPathsForThread(threadId), options),
    /** The change and path of the first pending row of a file. */
    pending(name: string): [TurnChange, string] {
      // Storage paths begin with the space and the container, so a file is found by the end of its
      // path. The first match wins: "a.txt" would also match "data.txt", so the names within a
      // test must not end alike.
      const row = changes.pendingPathsForThread(remote.id).find(({ path }) => path.endsWith(name));
      const change = row && changes.findChangeForPath(row);
      if (!change) throw new Error(`${name} is not pending`);
      return [change, row.path];
    },
    async read(path: string) {
      // Any response that is not ok reads as null, which is how the tests see that an undo has
      // removed a file.
      const response = await remote.request(`GET /spaces/${remote.user.spaceId}/fs/main/${path}`);
      return response.ok ? response.text() : null;
    },
  };
}

test("undoing all leaves alone what was kept, in whatever folder it lies", async () => {
  const { changes, turn, pending, listed, read, undoAll } = await startReview();
  await turn(write("a.txt", "new"), write("b.txt", "new"), write("Build/c.txt", "new"));
  expect(listed()).toEqual(["a.txt", "b.txt", "c.txt"]);

  // All three files come from one turn and share its change. Keeping a.txt settles one path of
  // that change, and the undo that follows must pass over it while it takes the other two.
  await changes.acceptPath(...pending("a.txt"));
  await undoAll();
  expect(await Promise.all(["a.txt", "b.txt", "Build/c.txt"].map(read))).toEqual([
    "new",
    null,
    null,
  ]);
  await expect.poll(listed).toEqual([]);
});

test("undoing all brings back the text from before the first pending turn", async () => {
  const { changes, turn, listed, read, undoAll } = await startReview();
  // Keeping the first turn makes "one" the text to return to. The undo then has to go back over
  // both pending turns, from "three" past "two"; undoing the last turn alone would leave "two".
  await changes.acceptAllForMessage(await turn(write("c.txt", "one")));
  await turn(write("c.txt", "two"));
  await turn(write("c.txt", "three"));
  expect(listed()).toEqual(["c.txt"]);

  await undoAll();
  expect(await read("c.txt")).toBe("one");
  await expect.poll(listed).toEqual([]);
});

test("undoing all takes the turns that the chat has loaded, and says how many files", async () => {
  const { device, remote, turn, read } = await startReview();
  await turn(write("old.txt", "old"));
  // Two pages of history push the turn of old.txt out of what a newly opened thread has loaded.
  // The list then counts a.txt and b.txt, 2 files, although a.txt was written by two turns.
  await remote.finish(remote.post(`[mock:history,${2 * ROOT_PAGE_SIZE}]`));
  await turn(write("a.txt", "one"), write("b.txt", "one"));
  await turn(write("a.txt", "two"));

  const { fileReview, operations } = await device.open();
  await expect.poll(() => fileReview.fileCount).toBe(2);
  fileReview.toggleUndoAll();
  expect(fileReview.confirmation).toEqual({ text: "Undo 2 files?", confirmLabel: "Confirm" });
  fileReview.confirm();
  await expect.poll(() => fileReview.fileCount).toBe(0);
  expect(operations.undo.question).toBeNull();
  expect(await Promise.all(["old.txt", "a.txt", "b.txt"].map(read))).toEqual(["old", null, null]);
});

test("a file that several turns have changed is kept at once", async () => {
  const { thread, turn, listed, read } = await startReview();
  for (const text of ["one", "two", "three"]) await turn(write("a.txt", text));
  await turn(write("b.txt", "b"));
  // One row stands for a.txt with the writes of three turns. If only the newest were kept, the
  // file would remain listed for the other two.
  thread.fileReview.keep(String(thread.fileReview.rows[0]?.id));
  await expect.poll(listed).toEqual(["b.txt"]);
  expect(await read("a.txt")).toBe("three");
});

test("a file that does not come back stays in the list, and the user hears why", async () => {
  const { changes, device, error, remote, turn, pending, listed, read, undoAll } =
    await startReview();
  await turn(write("d.txt", "new"), write("e.txt", "new"));
  // A folder now stands at the place of e.txt, so its undo fails while d.txt of the same change is
  // restored. One restore can thus succeed in part, and only the failed file stays listed.
  await remote.putFolderAt("e.txt");

  await undoAll();
  expect(await read("d.txt")).toBeNull();
  await expect.poll(listed).toEqual(["e.txt"]);

  // Requests to the space routes fail from here on. The two failures differ: the folder was only
  // reported to the user, while a failed request is reported and also rejects the promise.
  device.intercept.mockImplementation((route) =>
    route.startsWith("POST /spaces")
      ? Response.json({ error: "Away" }, { status: 500 })
      : undefined,
  );
  await expect(changes.restorePath(...pending("e.txt"))).rejects.toThrow("Away");
  expect(error.mock.calls).toEqual([['"e.txt" is a folder'], ["Away"]]);
  expect(listed()).toEqual(["e.txt"]);
});

test("counts the changed lines, and again after a second write of the turn", async () => {
  const { changes, remote, turn, rows, workUntil, thread } = await startReview();
  await changes.acceptAllForMessage(await turn(write("e.txt", "1\n2\n3\n")));
  const counts: string[] = [];
  // Collects each new count as it appears, so the test sees the order of the counts and not just
  // the last one. Rows of the first reply are skipped, as that turn only provides the text to
  // compare with.
  onTestFinished(
    autorun(() => {
      const stats = rows().find((row) => row.messageId !== remote.replies[0]?.id)?.lineStats;
      const text = stats && `+${stats.added} -${stats.removed}`;
      if (text && counts.at(-1) !== text) counts.push(text);
    }),
  );

  const steps = [write("e.txt", "1\ntwo\n3\n"), { wait: 50_000 }, write("e.txt", "1\ntwo\n3\n4\n")];
  const line = await remote.post(`/play ${JSON.stringify(steps)}`);
  await workUntil(() => counts.length > 0);
  await remote.finish(line);
  await expect.poll(() => counts).toEqual(["+1 -1", "+2 -1"]);
  expect(thread.fileReview.lineStats).toEqual({
    added: 2,
    removed: 1,
  });
});

test("warns of later turns, whose rows go with the undo of a file", async () => {
  const { changes, turn, pending, listed, read } = await startReview();
  await turn(write("f.txt", "one"), write("g.txt", "one"));
  await turn(write("f.txt", "two"), write("h.txt", "two"));
  // Only the first turn wrote g.txt, so nothing later depends on it and the count is 0. The second
  // turn wrote f.txt again, which gives 1.
  expect(changes.laterTurnCount(pending("g.txt")[0], [pending("g.txt")[1]])).toBe(0);
  const [change, path] = pending("f.txt");
  expect(changes.laterTurnCount(change, [path])).toBe(1);

  await changes.restorePath(change, path);
  expect(await read("f.txt")).toBeNull();
  // The undo of f.txt takes the row of the second turn with it, but only for that file: h.txt was
  // written by the same turn and stays pending.
  await expect.poll(listed).toEqual(["g.txt", "h.txt"]);
});

test("an undo settles what another thread wrote on top, and leaves what lies below", async () => {
  const { changes, device, remote, turn, read, undoAll } = await startReview();
  const other = new TestThread(remote.service, remote.user);
  await remote.user.upload([other.put()]);
  await device.open(other.id);
  const writeElsewhere = (path: string) =>
    other.finish(other.post(`/play ${JSON.stringify([write(path, "other")])}`));
  await writeElsewhere("below.txt");
  // Moving the clock between the turns gives each its own time and so a clear order: below.txt
  // elsewhere, then both files here, then above.txt elsewhere.
  remote.service.clock.advance(1000);
  await turn(write("below.txt", "one"), write("above.txt", "one"));
  remote.service.clock.advance(1000);
  await writeElsewhere("above.txt");
  const pendingElsewhere = () =>
    changes.pendingPathsForThread(other.id).map(({ path }) => path.split("/").at(-1));
  await expect.poll(pendingElsewhere).toEqual(["below.txt", "above.txt"]);

  // With force the undo goes through although another thread has written above.txt since. That
  // newer row is settled along with it, while the row of below.txt is older than the undone turn
  // and stays pending.
  await undoAll(remote.id, { force: true });
  await expect.poll(pendingElsewhere).toEqual(["below.txt"]);
  // Until the service has heard of the first undo, it asks.
  const readBelow = () => undoAll(other.id).then(() => read("below.txt"));
  await expect.poll(readBelow).toBeNull();
  expect(await read("above.txt")).toBeNull();
});

test("a reply that was undone is redone on a new page", async () => {
  const { thread, turn, openPage, listed, read } = await startReview();
  const first = await turn(write("a.txt", "one"));
  await turn(write("a.txt", "two"));
  await turn({ text: "Nothing changed." });
  const { operations, view } = thread;
  const offered = view.messages.map((message, index) =>
    operations.undo.showUndo({ message, index }),
  );
  // Each turn adds two messages, the user's and the reply. The last turn changed no file, so
  // neither of its two offers an undo.
  expect(offered).toEqual([true, true, true, true, false, false]);

  await operations.undo.undo(first);
  expect(await read("a.txt")).toBeNull();
  await expect.poll(listed).toEqual([]);

  // The new page starts with a state of its own, so it can offer the redo only if the undo has
  // outlived the memory of the first page.
  const { undo } = (await openPage()).thread.operations;
  await expect.poll(() => undo.activeMessageId).toBe(first);
  await undo.redo();
  expect(await read("a.txt")).toBe("two");
  await expect.poll(listed).toEqual(["a.txt"]);
});

test("an undo asks before another thread's text goes, and knows what was just kept", async () => {
  const { changes, device, thread, remote, turn, pending, read } = await startReview();
  const other = new TestThread(remote.service, remote.user);
  await remote.user.upload([other.put({ title: "Plans" })]);
  const first = await turn(write("a.txt", "one"), write("b.txt", "one"));
  remote.service.clock.advance(1000);
  await other.play(write("a.txt", "other"));
  const { undo } = thread.operations;

  await undo.undo(first);
  // Asking comes before anything is written, so the other thread's text is still in place while
  // the question is open.
  expect(await read("a.txt")).toBe("other");
  await expect
    .poll(() => undo.question?.description)
    .toBe("Undoing a.txt will discard changes in Plans.");
  // Only the first sync request fails, and later ones are left alone. This disturbs the sending of
  // the decision on b.txt just before the undo is confirmed, and the undo must respect that
  // decision all the same.
  let hasFailed = false;
  device.intercept.mockImplementation((route) => {
    if (hasFailed || route !== "POST /sync") return undefined;
    hasFailed = true;
    return Response.json({}, { status: 503 });
  });
  await changes.acceptPath(...pending("b.txt"));
  undo.confirm();
  await until(() => undo.isActive);
  expect([undo.question, await read("a.txt")]).toEqual([null, null]);

  // Once the decisions are sent, the redo brings back a.txt as a pending file with the other
  // thread's text. The file b.txt was kept before the undo, so it must not become pending again.
  await changes.service.decisionsSent();
  await undo.redo();
  expect(await read("a.txt")).toBe("other");
  await expect
    .poll(() => changes.pendingPathsForThread(remote.id).map(({ path }) => path))
    .toEqual([expect.stringContaining("a.txt")]);
});

test("undoing single files asks before a text goes that was written by hand", async () => {
  const { thread, remote, error, turn, read, listed } = await startReview();
  // Writes through the container route and not through a turn of the agent, so the text is one
  // that no turn has recorded.
  const writeByHand = (path: string) => {
    const route = `POST /spaces/${remote.user.spaceId}/containers/main/write`;
    return remote.request(route, { path, content: "by hand" });
  };
  await turn(write("a.txt", "one"), write("b.txt", "one"), write("d.txt", "one"));
  // The edit of d.txt falls between its two turns, that of a.txt after both, and either one has to
  // raise the question. With no text by hand in them, b.txt and c.txt are undone without asking,
  // which is why two files are left below.
  await writeByHand("d.txt");
  await turn(write("a.txt", "two"), write("c.txt", "one"), write("d.txt", "two"));
  await writeByHand("a.txt");
  const { fileReview, operations } = thread;
  const texts = () => Promise.all(["a.txt", "b.txt", "c.txt", "d.txt"].map(read));

  fileReview.toggleUndoAll();
  fileReview.confirm();
  await expect
    .poll(() => operations.undo.question?.description)
    .toBe("This will discard what has been written into a.txt and d.txt since.");
  await expect.poll(listed).toEqual(["a.txt", "d.txt"]);
  expect(await texts()).toEqual(["by hand", null, null, "two"]);
  operations.undo.confirm();
  await expect.poll(listed).toEqual([]);
  expect([await texts(), error.mock.calls]).toEqual([[null, null, null, null], []]);
});

test("files of a computer wait for it to be online, and expired ones are only listed", async () => {
  const { changes, turn, rows, pending, openPage } = await startReview();
  const reply = await turn(write("notes/a.txt", "1\n", { computerId: "office" }));
  await turn("[mock:computer,offline]");
  // This page opens while the computer is offline, so it has had no chance to count the lines
  // before, and lineStats is null. The same page must fill the count in once the computer is back.
  const later = (await openPage()).changes;
  await expect
    .poll(() => later.messageReviewRows(reply))
    .toMatchObject([
      {
        lineStats: null,
        restoreEnabled: false,
        restoreDisabledReason: "Connect Office to undo these file changes.",
      },
    ]);

  await turn("[mock:computer,online]");
  await expect
    .poll(() => later.messageReviewRows(reply)[0]?.lineStats)
    .toEqual({ added: 1, removed: 0 });
  const [change, path] = pending("a.txt");
  expect((await changes.service.manifest(change)).paths).toMatchObject([
    { path, beforeExists: false },
  ]);
  expect(await changes.restorePath(change, path)).toMatchObject({ status: "succeeded" });
  await expect.poll(rows).toEqual([]);

  // The file is already undone, so no pending row is left. The review rows of the message then
  // fall back on its history, which appears only when a change has expired.
  await turn("[mock:expire]");
  await expect.poll(() => changes.messageReviewRows(reply)).toMatchObject([{ historyOnly: true }]);
});
