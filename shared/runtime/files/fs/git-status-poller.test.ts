import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type FakeStores, testAuth, testRuntime } from "../../testing.ts";
import { GitStatusPoller } from "./git-status-poller.ts";

beforeEach(() => void vi.useFakeTimers({ now: 1_000_000 }));
afterEach(() => void vi.useRealTimers());

function openPoller() {
  let changedFiles = 1;
  const times: number[] = [];
  const rows = ["mount", "storage"].map((type) => ({ id: type, type }));
  const stores = { space: { currentSpaceId: "s" }, drive: { data: { activeRawRows: rows } } };
  const runtime = testRuntime(stores as unknown as FakeStores, {
    auth: testAuth("token"),
    fetch: async (url) => {
      expect(String(url)).toBe("https://api.test/spaces/s/git/mount/status");
      times.push(Date.now() - 1_000_000);
      return Response.json({ files: Array(changedFiles).fill("file") });
    },
  });
  const setChangedFiles = (count: number) => {
    changedFiles = count;
  };
  return { poller: new GitStatusPoller(runtime), times, setChangedFiles };
}

test("asks after a change of a mounted folder, and not too often", async () => {
  const { poller, times } = openPoller();
  poller.schedule("storage");
  poller.schedule("mount");
  await vi.advanceTimersByTimeAsync(1400);
  poller.schedule("mount");
  await vi.advanceTimersByTimeAsync(1000);
  expect(times).toEqual([400, 2400]);
  await vi.advanceTimersByTimeAsync(1900);
  poller.schedule("mount");
  await vi.advanceTimersByTimeAsync(400);
  expect(times).toEqual([400, 2400, 4700]);
});

test("changes of a very large working tree ask no more, until it is opened again", async () => {
  const { poller, times, setChangedFiles } = openPoller();
  const change = async () => {
    poller.schedule("mount");
    await vi.advanceTimersByTimeAsync(5000);
  };
  setChangedFiles(5000);
  await change();
  setChangedFiles(5001);
  await change();
  await change();
  expect(times).toHaveLength(2);
  poller.clear("mount");
  await poller.pollNow("mount");
  expect(times).toHaveLength(3);
});
