/*
 * Runs the gate and shell stores together through a slow start, a retry, a change of user and the
 * creation of a space. `start` gives them a test runtime whose session, sync status, space and
 * thread list are plain observables. Tests alter these with `change`, which makes the stores'
 * reactions run at once, and advance fake timers to reach the time limits.
 */
import { observable, runInAction } from "mobx";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { ActiveSession } from "../../../types/active-session.ts";
import { testAuth, testRuntime } from "../../testing.ts";
import { transientError } from "../auth/auth-token.ts";
import type { MembershipState } from "../spaces/space-membership.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * The cast keeps null in the type, so that a test can later end the session by setting
 * `activeSession` to null.
 */
const anna = { type: "user", userId: "anna", email: "" } as ActiveSession | null;

/** Anna's page, during its first sync. */
function start() {
  const session = observable({
    activeSession: anna,
    user: { id: "anna", email: "" },
    hasActiveSession: true,
  });
  const syncStatus = observable({
    localReady: true,
    firstPrioritySynced: false,
    downloadError: null as Error | null,
  });
  const space = observable({
    hasSpaces: false,
    spacesReady: false,
    currentSpaceId: null as string | null,
    membershipState: "unknown" as MembershipState,
  });
  const createSpace = vi.fn(async (_name: string, _slug?: string) => "new");
  const list = observable({ showLoadingState: false });
  const reconnect = vi.fn(async () => {});
  // Turned into JSON anew at each request, so a test alters the service's next answer by altering
  // this object.
  const capacity = { canCreate: true };
  const runtime = testRuntime(
    {
      session,
      syncStatus,
      space: Object.assign(space, { createSpace }),
      thread: { list } as object,
      db: { reconnect },
    },
    { auth: testAuth("token"), fetch: async () => Response.json(capacity) },
  );
  const { wallpaperGate: gate, shell } = runtime;
  for (const store of [gate, shell]) store.init();
  onTestFinished(() => {
    for (const store of [gate, shell, runtime.accountGate]) store.close();
    runtime.auth.clearToken();
  });
  const fakes = { session, syncStatus, space, list };
  return { runtime, gate, shell, reconnect, createSpace, capacity, ...fakes };
}

/**
 * One action for all fields, so the reactions see them change together and never a half-made
 * state.
 */
const change = <Store extends object>(store: Store, fields: Partial<Store>) =>
  runInAction(() => Object.assign(store, fields));

const home = { hasSpaces: true, spacesReady: true, currentSpaceId: "home" };

// The first sync ends 60 s after the retry, but the move to the next loading screen does not
// restart the clock: 30 s more make up the 90, and now the space is blamed. Opening the space must
// drop that error, or it would show again when the spaces are once more not ready.
test("gives up after 90 s of loading, and waits as long again after a retry", () => {
  const { gate, syncStatus, space, reconnect } = start();
  vi.advanceTimersByTime(89_999);
  expect(gate.mode).toBe("syncing-data");
  vi.advanceTimersByTime(1);
  expect(gate.state.error).toMatch(/^Sync is taking too long/);

  gate.retry();
  expect(reconnect).toHaveBeenCalledOnce();
  vi.advanceTimersByTime(60_000);
  change(syncStatus, { firstPrioritySynced: true });
  expect(gate.mode).toBe("waiting-for-spaces");
  vi.advanceTimersByTime(30_000);
  expect(gate.state.error).toMatch(/^This space is taking too long/);

  change(space, home);
  vi.advanceTimersByTime(90_000);
  change(space, { spacesReady: false });
  expect(gate.mode).toBe("waiting-for-spaces");
});

// Time spent opening the database does not count towards the 90 s, which begin only once it is
// ready. The hint about another tab comes after 20 s.
test("waits for the local database however long it is at work, and says so", () => {
  const { gate, syncStatus } = start();
  change(syncStatus, { localReady: false });
  vi.advanceTimersByTime(19_999);
  expect(gate.state.displayTitle).toBe("Preparing your data...");
  vi.advanceTimersByTime(600_000);
  expect(gate.mode).toBe("opening-session");
  expect(gate.state.displayTitle).toMatch(
    /^Preparing your data...\nAnother tab may hold your data/,
  );
  change(syncStatus, { localReady: true });
  vi.advanceTimersByTime(89_999);
  expect(gate.mode).toBe("syncing-data");
  vi.advanceTimersByTime(1);
  expect(gate.mode).toBe("error");
});

// No timer is advanced here, so the second fetch can succeed only if the retry skips the wait that
// follows a failure.
test("asks for a token at a retry, however long the last failure would have it wait", async () => {
  const { gate, runtime } = start();
  runtime.auth.configureTokenFetcher(async () => transientError);
  await runtime.auth.initToken();
  runtime.auth.configureTokenFetcher(async () => ({ ok: true, token: "token" }));
  gate.retry();
  expect(await runtime.auth.initTokenResult()).toMatchObject({ ok: true });
});

test("names what it waits for after 3 s, counted anew after any other screen", () => {
  const { gate, syncStatus } = start();
  vi.advanceTimersByTime(2000);
  // Going from one loading screen to another keeps the 3 s running: 2 s before and 1 s after
  // reveal the title. The error further down is no loading screen, so it starts them afresh.
  change(syncStatus, { localReady: false });
  change(syncStatus, { localReady: true });
  expect(gate.state.displayTitle).toBeNull();
  vi.advanceTimersByTime(1000);
  expect(gate.state.displayTitle).toBe("Syncing your data...");

  change(syncStatus, { downloadError: new Error("boom") });
  expect(gate.state.error).toBe("Something went wrong: boom");
  change(syncStatus, { downloadError: null });
  expect(gate.state.displayTitle).toBeNull();
});

test("waits for the thread list only until the user has seen the shell", () => {
  const { gate, session, syncStatus, space, list } = start();
  change(list, { showLoadingState: true });
  change(syncStatus, { firstPrioritySynced: true });
  change(space, home);
  expect(gate.mode).toBe("waiting-for-spaces");
  // The gate is ready for a moment here, which is enough to mark Anna as having seen the shell;
  // the list may then load again without hiding it.
  change(list, { showLoadingState: false });
  change(list, { showLoadingState: true });
  expect(gate.mode).toBe("ready");

  // A moment without a session forgets that she has seen the shell, so the same user waits for the
  // list again.
  change(session, { activeSession: null, hasActiveSession: false });
  change(session, { activeSession: anna, hasActiveSession: true });
  expect(gate.mode).toBe("waiting-for-spaces");
});

// Each run of other characters becomes one dash, and a dash at either end goes: "!!!" shrinks to
// nothing and takes the fallback. The cut to 48 characters comes last, so 47 letters and " bc" end
// in a dash.
test.each([
  ["Team Alpha 2!", "team-alpha-2"],
  ["!!!", "my-space"],
  ["Ünïcode", "n-code"],
  [`${"a".repeat(47)} bc`, `${"a".repeat(47)}-`],
])("makes of the name %j the slug %j", (name, slug) => {
  expect(start().shell.createSpaceSlug(name)).toBe(slug);
});

test("keeps the form's name when the service refuses, and learns that there is no room", async () => {
  const { runtime, gate, shell, syncStatus, space, createSpace, capacity } = start();
  // The capacity is asked for only when there is a token, so it must be here before the form is
  // shown.
  await runtime.auth.initTokenResult();
  change(syncStatus, { firstPrioritySynced: true });
  change(space, home);
  gate.setForceCreateSpaceScreen(true);
  await vi.waitFor(() => expect(shell.canCreateSpace).toBe(true));
  shell.setCreateSpaceName("  ");
  expect(await shell.submitCreateSpace()).toBeNull();

  capacity.canCreate = false;
  createSpace.mockRejectedValueOnce(new Error("No room"));
  shell.setCreateSpaceName(" My Team ");
  // The second call finds the first still submitting and answers null, so the service is asked
  // once.
  await Promise.all([shell.submitCreateSpace(), shell.submitCreateSpace()]);
  expect(createSpace.mock.calls).toEqual([["My Team", "my-team"]]);
  expect(shell.createSpaceError).toBe("No room");
  await vi.waitFor(() => expect(shell.showWaitlist).toBe(true));

  // It would open in the place of a space where something is typed.
  const mayEndPages = vi.spyOn(runtime.accountGate, "mayEndPages").mockResolvedValueOnce(false);
  expect([await shell.submitCreateSpace(), createSpace.mock.calls.length]).toEqual([null, 1]);
  expect(mayEndPages).toHaveBeenCalledWith(runtime.session.user?.id, null);
  // Nothing is typed again: the name has outlived both the refusal and the declined question, and
  // only success empties the form.
  expect(await shell.submitCreateSpace()).toBe("new");
  expect([gate.screen, shell.createSpaceName, shell.createSpaceError]).toEqual(["shell", "", null]);
});

test("gives the next user an empty form", () => {
  const { shell, session } = start();
  shell.setCreateSpaceName("Anna's plans");
  change(session.user, { id: "ben" });
  expect(shell.createSpaceName).toBe("");
});
