/*
 * Drives linkAmbientWindow with a fake clock and a bridge that writes each message into one list,
 * so that order and number can be compared.
 */
import { observable, runInAction } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { AmbientBridge } from "../../../../types/ambient.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { AmbientOverlayStore } from "./ambient-overlay-store.ts";
import { linkAmbientWindow } from "./link-ambient-window.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("tells of changes at once after a rest, then ten times a second, and of nothing else", () => {
  const audio = observable({ levels: [0] });
  const state = observable({ mode: "listen", draft: 0 });
  // Getters over observable state, so the autoruns notice changes as they would with the real
  // store.
  const assistant = {
    get mode() {
      return state.mode;
    },
    get snapshot() {
      return state.draft;
    },
  };
  const told: unknown[] = [];
  const bridge: AmbientBridge = {
    pushSnapshot: (snapshot) => told.push(snapshot),
    pushLive: ({ levels }) => told.push(levels),
    onAction: () => () => {},
    setRecording: (isRecording) => told.push(isRecording),
  };
  const stop = linkAmbientWindow(
    { audio } as unknown as AppRuntime,
    assistant as unknown as AmbientOverlayStore,
    bridge,
  );
  // The first snapshot, levels and recording flag go out during linking.
  expect(told.splice(0)).toEqual([0, [0], true]);
  vi.advanceTimersByTime(1000);
  // Changes come every 25 ms from 0 to 200. The first is sent at once, the timers at 100 and 200
  // find 4 and 8, and 9 follows at 300.
  for (let time = 1; time <= 9; time++) {
    runInAction(() => {
      audio.levels = [time];
    });
    vi.advanceTimersByTime(25);
  }
  vi.advanceTimersByTime(1000);
  expect(told.splice(0)).toEqual([[1], [4], [8], [9]]);

  runInAction(() => {
    state.draft = 1;
  });
  runInAction(() => {
    state.draft = 2;
  });
  // Draft 1 went out at once, while draft 2 still waits for its timer, which stopping clears.
  stop();
  vi.advanceTimersByTime(1000);
  expect(told).toEqual([1]);
});
