/*
 * Drives the space store of a test runtime through rows, service answers and page reloads, and
 * compares what is listed and open afterwards. Each test builds a page with openPage, feeds it
 * with deliver, and reads it back with shown, which puts the list and the open space into one
 * string such as "a *b". The pages run on a faked database, fetch and session, while the store,
 * its selection and the accounts come from the runtime. Handing one storage map to several pages
 * stands for reloading the same window.
 */
import { observable, runInAction } from "mobx";
import { expect, onTestFinished, test, vi } from "vitest";
import type { SqlRow } from "../../../sync/engine.ts";
import type { SpaceSummary } from "../../../types/accounts.ts";
import type { OnRows } from "../../ground/db/query.ts";
import { memoryStorage, testAuth, testRuntime } from "../../testing.ts";

// A space's id is its name here.

const rowOf = (id: string): SqlRow => ({
  id,
  identifier: id,
  name: id,
  created_at: 1,
  updated_at: 1,
});
const summaryOf = (id: string): SpaceSummary => ({
  id,
  identifier: id,
  name: id,
  createdAt: 1,
  updatedAt: 1,
});
const idsOf = (spaces?: readonly SpaceSummary[]) => spaces?.map(({ id }) => id);
/**
 * A timer fires only after the promise callbacks that are already queued, so awaiting this lets
 * the stores finish their pending steps.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve));

/** A page of Anna's whose database has synced before, and has not answered yet. */
async function openPage(options: { cached?: string[]; stored?: Map<string, string> } = {}) {
  // Without a map of its own each page starts with empty storage, so no test sees what another has
  // stored.
  const { cached, stored = new Map() } = options;
  let rows: SqlRow[] = [];
  // Does nothing until the store starts to watch; watchRows then puts the real listener here, and
  // deliver calls whichever is current.
  let onRows: OnRows = () => {};
  const fetch = vi.fn(async (_url: unknown, _init?: RequestInit) => Response.json({}));
  const subscribe = vi.fn((_spaceId: string) => () => {});
  const session = observable({
    activeSession: { type: "user" as const, userId: "anna", email: "" },
    user: { id: "anna", email: "" },
    hasActiveSession: true,
  });
  const db = {
    getAll: async () => rows,
    watchRows(_sql: string, _params: unknown, listener: OnRows) {
      onRows = listener;
      return () => {};
    },
  };
  const syncStatus = { localReady: true, firstPrioritySynced: true };
  const leaveLostSpace = vi.fn();
  const { space, accounts, auth } = testRuntime(
    {
      session,
      db,
      syncStatus,
      panes: { chat: { leaveLostSpace } as never },
      broadcast: { subscribe },
      mux: { connect() {}, disconnect() {} },
    },
    { storage: memoryStorage(stored), auth: testAuth("token"), fetch },
  );
  const fetchProfile = vi.spyOn(auth, "fetchSessionProfile");
  // By default the service tells nothing about the user. A test in which its answer matters sets
  // another one before it delivers rows.
  fetchProfile.mockResolvedValue({ user: null, isLoading: false });
  await accounts.save({ id: "anna", email: "anna@test.example" }, "session");
  // An empty array is truthy and is saved as a known, empty list, while undefined leaves the
  // account with no list at all. The test of "unknown" and "empty" rests on this difference.
  if (cached) await accounts.updateSpaces("anna", cached.map(summaryOf));
  // The account and its remembered spaces have to be saved by now, because the store shows them
  // before any row has come.
  space.init();
  await space.selection.rehydrate();
  onTestFinished(() => {
    space.close();
    auth.clearToken();
  });

  return {
    space,
    session,
    fetchProfile,
    subscribe,
    leaveLostSpace,
    /** The list, with a star at the open space. */
    shown: () =>
      space.spaces.map(({ id }) => (id === space.currentSpaceId ? `*${id}` : id)).join(" "),
    remembered: () => idsOf(accounts.findById("anna")?.spaces),
    async deliver(...ids: string[]) {
      // Set before the listener is called, so that a getAll made in response reads the same rows
      // as the listener was given.
      rows = ids.map(rowOf);
      runInAction(() => onRows(rows));
      await settled();
    },
    /** The bodies that were sent to a route. */
    requests: (route: string): Record<string, unknown>[] =>
      fetch.mock.calls.flatMap(([url, init]) =>
        String(url).endsWith(route) && init?.body ? [JSON.parse(String(init.body))] : [],
      ),
    /** Holds the next request back; answers what ends it. */
    holdAnswer() {
      // The promise runs its executor at once and replaces this placeholder with its resolve. The
      // returned function looks the variable up when called, so it ends the held request. Only the
      // next fetch is held; later ones get the default answer again.
      let answer = (_response: Response) => {};
      fetch.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)));
      return (body: object, status = 200) => answer(Response.json(body, { status }));
    },
  };
}

test("shows what the accounts remember until rows come, and has them remember the rows", async () => {
  const { space, shown, deliver, remembered } = await openPage({ cached: ["b", "old"] });
  expect(shown()).toBe("*b");
  await deliver();
  // An empty first answer does not yet count against a remembered list: both spaces stay, and the
  // store is not ready. Only the rows a and b replace "old", and b stays open although a now comes
  // first.
  expect([shown(), space.spacesReady]).toEqual(["*b old", false]);
  await deliver("a", "b");
  expect([shown(), space.spacesReady]).toEqual(["a *b", true]);
  expect(remembered()).toEqual(["a", "b"]);
});

// Losing c does not matter, as it was not open. The user removed a themselves, so its row may go
// without notice too. Only b, which is open when its row vanishes, is reported as lost.
test("knows the open space that somebody else has taken from the user", async () => {
  const { space, shown, deliver, leaveLostSpace } = await openPage();
  await deliver("a", "b", "c");
  await deliver("a", "b");
  space.list.removeOptimisticSpace("a");
  await deliver("a", "b");
  await deliver("b", "d");
  expect(leaveLostSpace).not.toHaveBeenCalled();
  await deliver("d");
  expect([shown(), leaveLostSpace.mock.calls]).toEqual([
    "*d",
    [[expect.objectContaining({ id: "b" })]],
  ]);
});

// Both pages are ready after an empty answer, but only a list that was remembered as empty proves
// that there are no spaces. The empty answer must not turn undefined into an empty list either.
test.each([
  [undefined, "unknown"],
  [[], "empty"],
])("without rows, the remembered list %j means %j", async (cached, state) => {
  const { space, deliver, remembered } = await openPage({ cached });
  await deliver();
  expect([space.spacesReady, space.membershipState]).toEqual([true, state]);
  expect(remembered()).toEqual(cached);
});

// The local rows are empty in both cases, so the profile decides. If it names a, the space stays
// open and the store keeps waiting for the row; if it names none, the remembered space is dropped.
test.each([
  { atService: ["a"], after: ["*a", false, "has-spaces"] },
  { atService: [], after: ["", true, "empty"] },
])("waits for a remembered space only if the service has one: $atService", async (given) => {
  const { space, shown, deliver, fetchProfile } = await openPage({ cached: ["a"] });
  const spaces = given.atService.map(summaryOf);
  fetchProfile.mockResolvedValue({ user: { id: "anna" }, spaces, isLoading: false });
  await deliver();
  expect([shown(), space.spacesReady, space.membershipState]).toEqual(given.after);
});

test("goes on to the first space when the open one leaves, and to none after the last", async () => {
  const { space, shown, deliver, subscribe } = await openPage({ cached: ["c"] });
  await deliver("a", "b", "c");
  await deliver("a", "c");
  await deliver("a", "b");
  expect(shown()).toBe("*a b");
  // The open space is subscribed to once, not again with each delivery: c stays open through two
  // of them, and a follows when c is gone.
  expect(subscribe.mock.calls).toEqual([["c"], ["a"]]);
  // Rows have come before on this page, so here an empty answer does mean that the last space is
  // gone.
  await deliver();
  expect([shown(), space.currentSpaceId, space.membershipState]).toEqual(["", null, "empty"]);
});

// The first page opens b only because it is listed first, yet the second opens b again although a
// leads its list. After a has been chosen, the third opens a, with b in front.
test("comes back to the space that was open, chosen or not", async () => {
  const stored = new Map<string, string>();
  await (await openPage({ stored, cached: ["b", "a"] })).deliver("a", "b");
  const reloaded = await openPage({ stored, cached: ["a", "b"] });
  expect(reloaded.shown()).toBe("*b");

  await reloaded.space.setCurrentSpace("a");
  reloaded.space.reset();
  // A reset forgets the selection in memory but keeps this one key, which carries the user's id,
  // so the next page can still return to the space.
  expect([...stored.keys()].filter((key) => key.includes("space_"))).toEqual([
    "last_current_space_id:user:anna",
  ]);
  expect((await openPage({ stored, cached: ["b", "a"] })).shown()).toBe("*a");
});

test.each(["before", "after"])("keeps a new space whose row comes %s the answer", async (when) => {
  const { space, shown, deliver, holdAnswer } = await openPage();
  await deliver("b");
  const answer = holdAnswer();
  const creating = space.createSpace("New one!");
  await (when === "before" ? deliver("a", "b") : deliver("b"));
  answer({ id: "a" });
  await creating;
  // With the row already there, the space stands where the rows put it. Without it, the space is
  // added behind them, and open in both cases.
  expect(shown()).toBe(when === "before" ? "*a b" : "b *a");
  if (when === "after") {
    await deliver("b", "c");
    // The rows use the id as identifier, so this slug shows that the entry made by createSpace is
    // still in use: "New one!" becomes "new-one-", as the space and the exclamation mark each turn
    // into a dash.
    expect(space.currentSpace?.identifier).toBe("new-one-");
    await deliver("a", "b");
    expect(shown()).toBe("*a b");
  }
  // Once its row has been seen, the new space is treated like the others, and goes when the row
  // does.
  await deliver("b");
  expect(shown()).toBe("*b");
});

test("gives a new space to no account but its own", async () => {
  const { space, session, shown, holdAnswer } = await openPage();
  const answer = holdAnswer();
  const creating = space.createSpace("a");
  await settled();
  // The user changes while the request is held. createSpace compares the id with the one it
  // started with and returns before it lists or opens anything.
  runInAction(() => Object.assign(session.user, { id: "ben" }));
  answer({ id: "a" });
  await creating;
  expect(shown()).toBe("");
});

test("asks for a space with the same id until it is answered, so that it is made once", async () => {
  const { space, requests, holdAnswer } = await openPage();
  // The failed request leaves its id in place, so the second try with the same name sends it
  // again. The success clears it, and the third request gets a new id although the name is the
  // same.
  for (const [status, name] of [
    [500, "a"],
    [200, "a"],
    [200, "a"],
  ] as const) {
    const answer = holdAnswer();
    const creating = space.createSpace(name).catch(() => {});
    await settled();
    answer({ id: name }, status);
    await creating;
  }
  const [lost, again, next] = requests("/spaces").map(({ requestId }) => requestId);
  expect([again, next === lost]).toEqual([lost, false]);
});

test("hides a deleted space at once, and for as long as its row is there", async () => {
  const { space, shown, deliver, remembered } = await openPage();
  await deliver("a", "b");
  const deleting = space.deleteSpace("a");
  // Checked before the deletion is awaited: the space has to be gone without waiting for the
  // service.
  expect(shown()).toBe("*b");
  await deleting;
  await deliver("a", "b", "c");
  expect([shown(), remembered()]).toEqual(["*b c", ["b", "c"]]);
});

// Deleting a opens its successor: null if a was the only space, otherwise b. If that is still open
// when the refusal comes, a is reopened. In the last case the user has moved to c, so a returns to
// the list and c stays open.
test.each([
  { spaces: ["a"], goesOnTo: null, after: "*a" },
  { spaces: ["a", "b", "c"], goesOnTo: null, after: "*a b c" },
  { spaces: ["a", "b", "c"], goesOnTo: "c", after: "a b *c" },
])("takes back a deletion that is refused: $after", async ({ spaces, goesOnTo, after }) => {
  const { space, shown, deliver, remembered, holdAnswer } = await openPage();
  await deliver(...spaces);
  const answer = holdAnswer();
  const deleting = space.deleteSpace("a");
  if (goesOnTo) await space.setCurrentSpace(goesOnTo);
  answer({ error: "Only an admin may" }, 403);
  await expect(deleting).rejects.toThrow("Only an admin may");
  await settled();
  expect([shown(), remembered()]).toEqual([after, spaces]);
});
