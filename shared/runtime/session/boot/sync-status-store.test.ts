/*
 * Checks how the sync status store turns engine reports and queue counts into a label, a confirmed
 * outage and a number of waiting writes. `follow` starts the store on a fake engine that keeps its
 * listeners in a set, and `report` plays a status change to them. Timers are faked, so time passes
 * only when a test advances it.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { SqlRow, SyncDatabase, SyncEngineStatus } from "../../../sync/engine.ts";
import { testRuntime } from "../../testing.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const offline: SyncEngineStatus = {
  connected: false,
  connecting: false,
  hasSynced: true,
  priorityOneSynced: true,
  dataFlowStatus: { uploading: false, downloading: false, downloadError: null },
  syncStreams: [],
};

/** Follows an engine that has synced before, and has no connection now. */
function follow() {
  const listeners = new Set<{ statusChanged(status: SyncEngineStatus): void }>();
  const engine = {
    currentStatus: offline,
    registerListener(listener: { statusChanged(status: SyncEngineStatus): void }) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  } as unknown as SyncDatabase;
  const getAll = vi.fn(async (): Promise<SqlRow[]> => [{ count: 0 }]);
  const { syncStatus } = testRuntime({ db: { hasEngine: true, engine, getAll } });
  syncStatus.init();
  onTestFinished(() => syncStatus.close());
  const report = async (changes: Partial<SyncEngineStatus>) => {
    // Changes are laid over `offline`, not over the last report, so `report({})` means that the
    // line is down again.
    for (const listener of listeners) listener.statusChanged({ ...offline, ...changes });
    // Lets the promise of the count query settle before the test looks at the store.
    await vi.advanceTimersByTimeAsync(0);
  };
  return { syncStatus, getAll, report };
}

// Connecting wins over waiting writes, and those over "Offline", which also needs a finished first
// sync.
test.each([
  [{}, 0, "Offline"],
  [{ hasSynced: false }, 0, null],
  [{}, 1, "1 pending change"],
  [{}, 2, "2 pending changes"],
  [{ connecting: true }, 2, "Connecting…"],
  [{ connected: true }, 2, null],
])("labels %j with %i waiting writes as %j", async (status, count, label) => {
  const { syncStatus, getAll, report } = follow();
  getAll.mockResolvedValue([{ count }]);
  await report(status);
  expect(syncStatus.statusLabel).toBe(label);
});

test("confirms an outage only when it has lasted 15 s", async () => {
  const { syncStatus, report } = follow();
  await vi.advanceTimersByTimeAsync(14_000);
  await report({ connected: true });
  await report({});
  // The second offline report comes 14 s into the new outage and must not restart the 15 s, so one
  // more second confirms it.
  await vi.advanceTimersByTimeAsync(14_000);
  await report({});
  expect(syncStatus.connectionOutageConfirmed).toBe(false);
  await vi.advanceTimersByTimeAsync(1000);
  expect(syncStatus.connectionOutageConfirmed).toBe(true);
  await report({ connecting: true });
  expect(syncStatus.connectionOutageConfirmed).toBe(false);
});

test("counts waiting writes every 5 s while offline, also after a count has failed", async () => {
  const { syncStatus, getAll } = follow();
  // `init` has already asked once and got 0. The polls at 5, 10 and 15 s get 1, a failure that
  // leaves the 1 standing, and 3.
  getAll.mockResolvedValueOnce([{ count: 1 }]).mockRejectedValueOnce(new Error("busy"));
  getAll.mockResolvedValue([{ count: 3 }]);
  for (const count of [1, 1, 3]) {
    await vi.advanceTimersByTimeAsync(5000);
    expect(syncStatus.pendingUploadCount).toBe(count);
  }
});

test("takes nothing of the last identity's engine for the next", async () => {
  const { syncStatus, report } = follow();
  expect(syncStatus.readyForUI).toBe(true);
  // This removes the listener, so the report below reaches nobody and the cleared fields stay
  // cleared.
  syncStatus.prepareForSessionTransition();
  await report({ connected: true });
  expect(syncStatus).toMatchObject({ localReady: false, firstPrioritySynced: false });
});
