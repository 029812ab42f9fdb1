/*
 * Counts the calls of a fake `post` under fake timers to see when `MembershipStore` accepts
 * invitations. `start` puts the session and the space into small observables, so a sign-in or the
 * arrival of the spaces sets off the store's reaction. The listeners for focus and visibility land
 * in `looks`, for a test to fire.
 */
import { observable, runInAction } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type FakeStores, testAuth, testRuntime } from "../../testing.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function start(membershipState: string, token?: string) {
  const post = vi.fn(async () => Response.json({ accepted: ["s"] }));
  const session = observable({ user: null as { id: string } | null });
  const space = observable({ membershipState, spacesReady: false });
  const runtime = testRuntime({ api: { rpc: { post } }, session, space } as unknown as FakeStores, {
    auth: testAuth(token),
  });
  const looks: (() => void)[] = [];
  const listen = (listener: () => void) => {
    looks.push(listener);
    return null;
  };
  // Both are replaced before `init`, which registers with them.
  runtime.onBecameVisible = listen;
  runtime.onFocused = listen;
  runtime.membership.init();
  const signIn = (id: string) =>
    runInAction(() => {
      session.user = { id };
    });
  const showSpaces = () =>
    runInAction(() => {
      space.spacesReady = true;
    });
  return { runtime, post, looks, signIn, showSpaces };
}

test("invitations are accepted at once for a user without a space, else after the start", async () => {
  const [waiting, member] = [start("empty", "token"), start("has-spaces", "token")];
  const counts = () => [waiting.post, member.post].map((post) => post.mock.calls.length);
  for (const { signIn } of [waiting, member]) signIn("anna");
  await vi.advanceTimersByTimeAsync(5000);
  expect(counts()).toEqual([1, 0]);
  member.showSpaces();
  await vi.advanceTimersByTimeAsync(0);
  expect(counts()).toEqual([1, 0]);
  await vi.advanceTimersByTimeAsync(4000);
  // Another user id runs the reaction anew, which waits for an idle moment again: one call for
  // anna, one for ben.
  member.signIn("ben");
  await vi.advanceTimersByTimeAsync(4000);
  expect(counts()[1]).toBe(2);
  // They have looked at their mail, with the window out of sight or beside it.
  for (const look of member.looks) look();
  await vi.advanceTimersByTimeAsync(0);
  // One look each for visibility and focus: 2 + 2 = 4.
  expect(counts()[1]).toBe(4);
});

test("who has no space enters one that invites them later", async () => {
  const { post, runtime, signIn } = start("empty", "token");
  signIn("anna");
  await vi.advanceTimersByTimeAsync(60_000);
  // One call at once and one every 10 seconds make seven in a minute.
  expect(post.mock.calls.length).toBeGreaterThan(3);
  runtime.membership.close();
  // Forgets the calls so far, so that only a timer that outlived `close` could fail the test.
  post.mockClear();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(post).not.toHaveBeenCalled();
});

test("without an API token no invitation is asked for", async () => {
  const { runtime, post } = start("empty");
  expect(await runtime.membership.acceptPendingInvitations()).toEqual([]);
  expect(post).not.toHaveBeenCalled();
});
