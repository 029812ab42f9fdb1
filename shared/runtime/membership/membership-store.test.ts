/*
 * Checks when pending invitations are accepted, by counting the calls of a mocked `post` while
 * fake timers decide how much time has passed. Nobody is signed in when `init` runs; each test
 * that needs a user signs one in afterwards through the observable session.
 */
import { observable, runInAction } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type FakeStores, testAuth, testRuntime } from "../testing.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function start(membershipState: string, token?: string) {
  const post = vi.fn(async () => Response.json({ accepted: ["s"] }));
  const session = observable({ user: null as { id: string } | null });
  const runtime = testRuntime(
    { api: { rpc: { post } }, session, space: { membershipState } } as unknown as FakeStores,
    { auth: testAuth(token) },
  );
  runtime.membership.init();
  const signIn = (id: string) =>
    runInAction(() => {
      session.user = { id };
    });
  return { runtime, post, signIn };
}

test("invitations are accepted at once for a user without a space, else after the start", async () => {
  const [waiting, member] = [start("empty", "token"), start("has-spaces", "token")];
  for (const { signIn } of [waiting, member]) signIn("anna");
  await vi.advanceTimersByTimeAsync(0);
  // Advancing by 0 ms runs only what is due at once, so the member's request is still to come.
  expect([waiting.post, member.post].map((post) => post.mock.calls.length)).toEqual([1, 0]);
  await vi.advanceTimersByTimeAsync(5000);
  member.signIn("ben");
  await vi.advanceTimersByTimeAsync(5000);
  // The member's count is 2 after two sign-ins. The other stays at 1, so passing time does not
  // repeat a request.
  expect([waiting.post, member.post].map((post) => post.mock.calls.length)).toEqual([1, 2]);
});

test("without an API token no invitation is asked for", async () => {
  const { runtime, post } = start("empty");
  expect(await runtime.membership.acceptPendingInvitations()).toEqual([]);
  expect(post).not.toHaveBeenCalled();
});
