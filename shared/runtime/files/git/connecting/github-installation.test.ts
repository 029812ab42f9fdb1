/*
 * Runs the real installation polling against a faked `fetch` and fake timers, so that minutes of
 * waiting pass at once. `openPage` builds a fresh runtime, and thereby a fresh store, whose
 * answers depend on two counters. The tests start a run without awaiting it, wait for the state to
 * show how far it is, move the clock, and then look at the result, the state and the requests
 * made.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { testAuth, testRuntime } from "../../../testing.ts";
import { externalAuthOf } from "./external-auth-store.ts";
// The store fetches it on demand, for which a busy machine takes longer than a test waits.
import "./github-installation.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A page whose user installs the app so many checks after the address was asked for. */
function openPage({ installedAfter = Number.POSITIVE_INFINITY, failures = 0 } = {}) {
  const calls: string[] = [];
  const fetch = async (url: unknown) => {
    const { pathname } = new URL(String(url));
    // Noted before a failure is thrown, so a request that got lost counts too.
    calls.push(pathname.split("/").at(-1) ?? "");
    if (failures-- > 0) throw new TypeError("Failed to fetch");
    if (pathname.endsWith("install-url")) return Response.json({ url: "https://github.test/new" });
    // With 1, the first check answers with an empty list and the second with the credential.
    // Infinity stays Infinity when counted down, so the app is never installed.
    const isInstalled = installedAfter-- <= 0;
    return Response.json({
      credentials: isInstalled ? [{ id: "acme", name: "GitHub: acme" }] : [],
    });
  };
  const openExternalAuthUrlForCurrentScope = vi.fn(async () => true);
  const runtime = testRuntime(
    {
      windows: { openExternalAuthUrlForCurrentScope },
      session: { user: { id: "anna", email: "" } },
    },
    { auth: testAuth("token"), fetch: fetch as never },
  );
  const externalAuth = externalAuthOf(runtime);
  return { calls, externalAuth, opened: openExternalAuthUrlForCurrentScope };
}

test("an installation is seen within seconds, also after a request that got lost", async () => {
  const { calls, externalAuth, opened } = openPage({ installedAfter: 1, failures: 1 });
  const found = vi.fn();
  const result = externalAuth.runGitHubInstall({ spaceId: "home", onCredentials: found });
  // `waitFor` moves fake timers on while it polls, which gets the run past the 300 ms before its
  // retry.
  await vi.waitFor(() => expect(externalAuth.state.status).toBe("waiting"));
  expect(externalAuth.isProviderRunning("github", "work")).toBe(false);
  expect(externalAuth.isProviderRunning("github", "home")).toBe(true);
  await vi.advanceTimersByTimeAsync(4000);
  expect(await result).toMatchObject({ credentialId: "acme" });
  expect(opened).toHaveBeenCalledExactlyOnceWith("https://github.test/new", "GitHub");
  expect(found).toHaveBeenCalledOnce();
  // The lost request for the address, its retry, one check in vain and one that finds the
  // credential.
  expect(calls).toHaveLength(4);
  expect(externalAuth.isProviderRunning("github")).toBe(false);
});

test("one that never comes is given up after 30 checks, with a reason", async () => {
  const { calls, externalAuth } = openPage();
  const result = externalAuth.runGitHubInstall({ spaceId: "home" });
  await vi.waitFor(() => expect(externalAuth.state.status).toBe("waiting"));
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await result).toBeNull();
  // One request for the address and 30 checks, 2000 ms apart, which fill the 60 seconds exactly.
  expect(calls).toHaveLength(31);
  expect(externalAuth.state).toMatchObject({
    status: "timed-out",
    error:
      "GitHub App installation was not detected. Return to GitHub and finish installing the app.",
  });
});

test("a second run ends the first one, and an address that can't be had ends its own", async () => {
  const { externalAuth } = openPage({ installedAfter: 0 });
  const first = externalAuth.runGitHubInstall({ spaceId: "home" });
  await vi.waitFor(() => expect(externalAuth.state.status).toBe("waiting"));
  const second = externalAuth.runGitHubInstall({ spaceId: "work" });
  await vi.waitFor(() => expect(externalAuth.state).toMatchObject({ spaceId: "work" }));
  // The first run wakes from its delay, finds itself replaced and returns null without a check.
  await vi.advanceTimersByTimeAsync(5000);
  expect(await first).toBeNull();
  expect(await second).toMatchObject({ credentialId: "acme" });

  // Two failures use up the request and its only retry; after one, the run would go on.
  const offline = openPage({ failures: 2 }).externalAuth;
  // The expectation is attached before the clock moves, or the rejection would come while nothing
  // handles it.
  const failing = expect(offline.runGitHubInstall({ spaceId: "home" })).rejects.toThrow();
  await vi.advanceTimersByTimeAsync(5000);
  await failing;
  expect(offline.state).toMatchObject({ status: "error", error: "Couldn't reach the server" });
});
