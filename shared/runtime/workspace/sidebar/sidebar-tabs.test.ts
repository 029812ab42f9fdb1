/*
 * Checks with fake timers that a session which starts offline shows no label until the first hold
 * of 3000 ms ends.
 */
import { observable, runInAction } from "mobx";
import { expect, onTestFinished, test, vi } from "vitest";
import { testRuntime } from "../../testing.ts";

test.each([
  [true, null],
  [false, "Offline"],
])("a session that opens tells of no line at first; connected %s, then %s", (connected, label) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const syncStatus = observable({ connected: false, connecting: false, downloadError: null });
  const session = { user: { id: "u" } as never };
  const { tabs } = testRuntime({ syncStatus, session }).panes.sidebarPins;
  tabs.init();
  vi.advanceTimersByTime(2999);
  expect(tabs.connectionLabel).toBeNull();
  // The hold still runs, so this change shows nothing yet; the state is read again when the timer
  // fires.
  runInAction(() => Object.assign(syncStatus, { connected }));
  vi.advanceTimersByTime(1);
  expect(tabs.connectionLabel).toBe(label);
});
