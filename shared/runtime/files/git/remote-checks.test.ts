import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { testRuntime } from "../../testing.ts";
import { RemoteChecks } from "./remote-checks.ts";

const minute = 60_000;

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
    await new Promise((resolve) => setTimeout(resolve, 1000));
    if (id === "silent") throw new TypeError("Failed to fetch");
    return { ahead: 0, behind: 0, operation: null, files: [] };
  };
  const runtime = testRuntime({
    drive: { data: { repositoryRows: rows } } as never,
    space: { currentSpaceId: "s" },
  });
  const checks = new RemoteChecks(runtime, { gitStatus }, (id) => id === "busy");

  await vi.advanceTimersByTimeAsync(900);
  expect(asked).toEqual(["new"]);
  await vi.advanceTimersByTimeAsync(5000);
  expect(asked).toEqual(["new", "silent", "old"]);
  await vi.advanceTimersByTimeAsync(5 * minute);
  expect(asked.slice(3)).toEqual(["new", "fresh", "silent", "old"]);
  checks.close();
  await vi.advanceTimersByTimeAsync(9 * minute);
  expect(asked).toHaveLength(7);
});
