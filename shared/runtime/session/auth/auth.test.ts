/*
 * Runs the token logic on a fake clock, where time moves only when a test advances it, so requests
 * and waits can be counted exactly. `manager` puts a mock source straight into an AuthManager,
 * while `client` goes the whole way from a session token through a mock `fetch`. Each test builds
 * its own instance, so no held token passes from one to the next.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { testRuntime } from "../../testing.ts";
import { AuthClient } from "./auth-client.ts";
import { AuthManager } from "./auth-manager.ts";
import {
  type AuthTokenResult,
  type TokenFetcher,
  transientError,
  unauthenticated,
} from "./auth-token.ts";

// The clock starts at second 1000, so an `exp` of 1029 in the table below lies 29 s ahead.
beforeEach(() => void vi.useFakeTimers({ now: 1_000_000 }));
afterEach(() => void vi.useRealTimers());

const granted = (token: string): AuthTokenResult => ({ ok: true, token });

function manager(result: AuthTokenResult) {
  const auth = new AuthManager();
  const fetcher = vi.fn<TokenFetcher>(async () => result);
  const listener = vi.fn();
  auth.configureTokenFetcher(fetcher);
  auth.subscribe(listener);
  return { auth, fetcher, listener };
}

function client(answer: () => Response) {
  const fetch = vi.fn<typeof globalThis.fetch>(async () => answer());
  const session = { getSessionToken: () => "session" };
  return { fetch, auth: testRuntime({ session }, { auth: new AuthClient(), fetch }).auth };
}

// More than 30 s must be left: for `exp` 1031 the check is 1,030,000 < 1,031,000, which holds, and
// for 1029 it fails. With `iat` the life counts from now, so 32 - 1 gives 31 s. A payload that
// cannot be read means no end. The ended token with URL characters is therefore withheld only if
// its payload was really decoded.
test.each([
  ["ends in 29 s", { exp: 1029 }, false],
  ["ends in 31 s", { exp: 1031, name: "???>>>" }, true],
  ["has ended, and needs the URL alphabet", { exp: 1, name: "???>>>" }, false],
  ["has 31 s left by the service's clock, which is behind", { iat: 1, exp: 32 }, true],
  ["has 29 s left by the service's clock, which is ahead", { iat: 5000, exp: 5029 }, false],
  ["names no time", { exp: "1" }, true],
  ["is unreadable", undefined, true],
])("a token that %s is given out: %j, %s", async (_, payload, isGiven) => {
  const token = `head.${Buffer.from(`${JSON.stringify(payload)}`).toString("base64url")}.sign`;
  const { auth } = manager(granted(token));
  await auth.initToken();
  expect(auth.getAuthHeaders()).toEqual(isGiven ? { Authorization: `Bearer ${token}` } : {});
});

test("backs off after failures, and asks nobody in between unless forced", async () => {
  const { auth, fetcher } = manager(transientError);
  await auth.initToken();
  const delays = [];
  for (let retry = 0; retry < 6; retry++) {
    expect(await auth.requireAuth()).toEqual({ ok: false, reason: "offline" });
    const before = Date.now();
    await vi.advanceTimersToNextTimerAsync();
    delays.push((Date.now() - before) / 1000);
  }
  expect(delays).toEqual([5, 10, 20, 40, 60, 5]);
  // One call at the start and one after each of the six waits. `requireAuth` adds none, because a
  // pending retry makes `initTokenResult` answer without asking.
  expect(fetcher).toHaveBeenCalledTimes(7);

  fetcher.mockResolvedValue(granted("forced"));
  expect(await auth.refreshToken()).toBe("forced");
});

test("waits for the network while there is none", async () => {
  const { auth, fetcher } = manager(granted("token"));
  const waiting = new Set<() => void>();
  let isOffline = true;
  auth.configureNetwork({
    isOffline: () => isOffline,
    addOnlineListener(listener) {
      waiting.add(listener);
      return () => waiting.delete(listener);
    },
  });
  await auth.initToken();
  await auth.initToken();
  // The attempt ends before the source is called, and the retry hangs on the listener instead of a
  // timer. The second call finds it pending and adds no other.
  expect([fetcher.mock.calls.length, waiting.size, vi.getTimerCount()]).toEqual([0, 1, 0]);

  isOffline = false;
  for (const listener of waiting) listener();
  await vi.advanceTimersByTimeAsync(0);
  expect([auth.getAuthToken(), waiting.size]).toEqual(["token", 0]);
});

test("renews the token ahead of time, and keeps it when that fails", async () => {
  const { auth, fetcher, listener } = manager(granted("first"));
  await auth.initToken();
  await auth.refreshToken();
  // The refresh brought the token already held, so no listener runs and the renewal timer keeps
  // its first due time.
  expect(listener).toHaveBeenCalledTimes(1);

  // A failed renewal waits another full period, not the 5 s of a retry, since the old token stays
  // in use.
  fetcher.mockRejectedValueOnce(new Error("down")).mockResolvedValue(granted("second"));
  await vi.advanceTimersByTimeAsync(780_000);
  expect(auth.getAuthToken()).toBe("first");
  await vi.advanceTimersByTimeAsync(780_000);
  expect([auth.getAuthToken(), listener.mock.calls.length]).toEqual(["second", 2]);

  auth.clearToken();
  expect(vi.getTimerCount()).toBe(0);
});

test("a token that the service refuses is replaced once, and a refusal of that ends the session", async () => {
  const { auth, fetcher } = manager(granted("first"));
  const onRefused = vi.fn();
  auth.onRefused(onRefused);
  await auth.initToken();
  fetcher.mockResolvedValue(granted("second"));
  // Only the first call matches the held token. It drops that and starts a request at once, so the
  // next two find nothing held, and the ask below joins the same request.
  for (const late of ["first", "first", "other"]) auth.replaceToken(late);
  expect(await auth.initTokenResult()).toEqual(granted("second"));
  auth.replaceToken("first");
  expect([fetcher.mock.calls.length, onRefused.mock.calls.length]).toEqual([2, 0]);

  fetcher.mockResolvedValue(unauthenticated);
  expect(await auth.refreshToken()).toBeNull();
  expect([auth.getAuthToken(), onRefused.mock.calls.length]).toEqual([null, 1]);
});

test("no token crosses a change of identity, in either direction", async () => {
  const { auth, fetcher } = manager(unauthenticated);
  const late = new Promise<AuthTokenResult>((resolve) => setTimeout(resolve, 100, granted("anna")));
  fetcher.mockReturnValue(late);
  // Both calls note the generation before the switch raises it, so they discard whatever their
  // attempts bring.
  const askedForAnna = Promise.all([auth.initTokenResult(), auth.refreshToken()]);

  auth.configureCustomTokenSource(async () => granted("ben"));
  expect(await auth.initTokenResult()).toEqual(granted("ben"));
  await vi.advanceTimersByTimeAsync(100);
  expect(await askedForAnna).toEqual([transientError, null]);
  expect(auth.getAuthToken()).toBe("ben");
});

test("after a lost connection nobody gets a token before the service is back", async () => {
  const { auth, fetch } = client(() => Response.json({ token: "api" }));
  await auth.initToken();
  const listener = vi.fn();
  auth.subscribe(listener);
  const isOwn = vi.fn(async () => false);
  const isBack = auth.awaitService(isOwn);
  expect([auth.getAuthToken(), await auth.initTokenResult()]).toEqual([null, transientError]);
  expect([await auth.refreshToken(), fetch.mock.calls.length]).toEqual([null, 1]);

  isOwn.mockResolvedValue(true);
  await vi.advanceTimersByTimeAsync(1_000);
  await isBack;
  // The token was withheld but never dropped, so the listeners hear once of its return and no
  // second request is needed.
  expect(listener).toHaveBeenCalledTimes(1);
  expect(await auth.initTokenResult()).toEqual(granted("api"));
});

// A 401 sets no retry. The other failures are transient and ask again after 5 s, even a 500 with a
// token in its body or a page that fails to parse as JSON.
test.each([
  ["a token", () => Response.json({ token: "api" }), granted("api"), 1],
  ["401", () => Response.json({}, { status: 401 }), unauthenticated, 1],
  ["500", () => Response.json({ token: "api" }, { status: 500 }), transientError, 2],
  ["a login page", () => new Response("<html>"), transientError, 2],
  ["no token", () => Response.json({ token: "" }), transientError, 2],
])("many callers share one request that answers %s", async (_, answer, result, requestsIn5s) => {
  const { auth, fetch } = client(answer);
  const results = await Promise.all(Array.from({ length: 50 }, () => auth.initTokenResult()));
  expect(results).toEqual(Array(50).fill(result));
  // The lengths must match too, so this also proves that 50 callers made a single request.
  expect(fetch.mock.calls).toMatchObject([
    [
      "https://api.test/auth/token",
      { headers: { Authorization: "Bearer session" }, credentials: "omit" },
    ],
  ]);
  await vi.advanceTimersByTimeAsync(5_000);
  expect(fetch).toHaveBeenCalledTimes(requestsIn5s);
});
