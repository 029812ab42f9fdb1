/*
 * Runs `RemoteChecks` on fake timers with a `gitStatus` of its own. The first round begins in the
 * constructor, so each test prepares its rows and answers before that, then moves the clock and
 * looks at what was asked or counts as refused. Closing the checks ends their interval.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { testRuntime } from "../../testing.ts";
import { RemoteChecks } from "./remote-checks.ts";

const minute = 60_000;

// At minute 100, a row without a check time counts as 0, which is before minute 95 and so due;
// minute 98 is not.
beforeEach(() => void vi.useFakeTimers({ now: 100 * minute }));
afterEach(() => void vi.useRealTimers());

test("each remote is asked every five minutes, and no two at once", async () => {
  const rows = ["new", "busy", "fresh", "silent", "old"].map((id) => ({
    id,
    git_checked_at: id === "fresh" ? 98 * minute : null,
  }));
  const asked: string[] = [];
  const gitStatus = async (_: string, id: string, options: object) => {
    expect(options).toMatchObject({ fetch: true });
    asked.push(id);
    // An answer takes a second, so requests sent side by side would show after 900 ms.
    await new Promise((resolve) => setTimeout(resolve, 1000));
    if (id === "silent") throw new TypeError("Failed to fetch");
    return { ahead: 0, behind: 0, operation: null, files: [] };
  };
  const runtime = testRuntime({
    drive: { data: { activeRawRows: rows, repositoryRows: rows } } as never,
    space: { currentSpaceId: "s" },
  });
  const checks = new RemoteChecks(runtime, { gitStatus }, (id) => id === "busy");

  await vi.advanceTimersByTimeAsync(900);
  expect(asked).toEqual(["new"]);
  await vi.advanceTimersByTimeAsync(5000);
  expect(asked).toEqual(["new", "silent", "old"]);
  await vi.advanceTimersByTimeAsync(5 * minute);
  // The rows keep their times, so the round at minute 105 asks the same ones again, and now
  // "fresh" too, since 98 is before 100.
  expect(asked.slice(3)).toEqual(["new", "fresh", "silent", "old"]);
  checks.close();
  await vi.advanceTimersByTimeAsync(9 * minute);
  expect(asked).toHaveLength(7);
});

test("a refused login is told until the remote answers, but not a line that is down", async () => {
  const row = { id: "repo", git_checked_at: minute };
  let reason =
    "fatal: unable to access 'https://code.test/a.git/': Could not resolve host: code.test";
  const gitStatus = async () => {
    throw new Error(reason);
  };
  const runtime = testRuntime({
    drive: { data: { activeRawRows: [row], repositoryRows: [row] } } as never,
    space: { currentSpaceId: "s" },
  });
  const checks = new RemoteChecks(runtime, { gitStatus }, () => false);
  await vi.advanceTimersByTimeAsync(minute);
  expect(checks.isRefused("repo")).toBe(false);
  reason = "fatal: Authentication failed for 'https://code.test/a.git/'";
  await vi.advanceTimersByTimeAsync(5 * minute);
  expect(checks.isRefused("repo")).toBe(true);
  // Somebody else has renewed the token.
  row.git_checked_at = 105 * minute;
  // The refusal was kept with the row's time, minute 1. Any other time means that the remote has
  // answered since.
  expect(checks.isRefused("repo")).toBe(false);
  checks.close();
});
