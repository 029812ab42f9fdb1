/*
 * Drives the real frame store against a stubbed `window`, whose edge and full-screen listeners and
 * media query the tests fire by hand. `startFrame` builds one page per call, and a storage handed
 * to two calls plays the part of a reload. The peek tests run on fake timers, because what they
 * check is the exact millisecond at which something opens, closes or is let go.
 */
import { afterEach, expect, test, vi } from "vitest";
import { Listeners } from "../../ground/stores/listeners.ts";
import { memoryStorage, testRuntime } from "../../testing.ts";

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * The window is stubbed before the runtime is built, since the store subscribes to the shell in
 * its constructor and asks `matchMedia` in `init`.
 */
function startFrame(storage = memoryStorage()) {
  const [edge, fullScreen] = [new Listeners<boolean>(), new Listeners<boolean>()];
  const media = Object.assign(new EventTarget(), { matches: false });
  const tovane = { window: { onEdgePeek: edge.add, onFullScreenChange: fullScreen.add } };
  vi.stubGlobal("window", { tovane, matchMedia: () => media });
  const runtime = testRuntime({}, { storage });
  runtime.frame.init();
  // `matches` changes before the event goes out, because the store's listener reads the query and
  // not the event.
  const setNarrow = (matches: boolean) =>
    Object.assign(media, { matches }).dispatchEvent(new Event("change"));
  return { runtime, frame: runtime.frame, edge, fullScreen, setNarrow };
}

test("the choice of the sidebar is stored, but not that of a narrow page", () => {
  const storage = memoryStorage();
  const { frame, setNarrow } = startFrame(storage);
  // Nothing is stored yet, which counts as visible, so this toggle hides the sidebar and stores
  // "0".
  frame.toggleSidebar();
  expect(startFrame(storage).frame.sidebarToggleVisible).toBe(true);
  frame.showSidebar();
  setNarrow(true);
  expect(frame.sidebarVisible).toBe(false);
  frame.showSidebar();
  expect([frame.overlaySidebar, frame.sidebarColumnVisible]).toEqual([true, false]);
  // Hiding in the narrow page writes nothing. The "1" from the first `showSidebar` is still stored
  // and comes back with the wide page.
  frame.hideSidebar();
  setNarrow(false);
  expect(frame.sidebarColumnVisible).toBe(true);
});

test("the hidden sidebar peeks for a pointer that rests, and outlasts one that slips", async () => {
  vi.useFakeTimers();
  const { frame, edge } = startFrame();
  // Acts first, then lets the time pass, and gives back whether the sidebar peeks and whether it
  // is still drawn.
  const after = async (ms: number, act?: () => void) => {
    act?.();
    await vi.advanceTimersByTimeAsync(ms);
    return [frame.sidebarPeeking, frame.sidebarPeekActive];
  };
  frame.hideSidebar();
  // One millisecond short of the 90 that open it, so leaving now stops the timer.
  await after(89, () => edge.send(true));
  expect(await after(500, () => edge.send(false))).toEqual([false, false]);
  expect(await after(90, () => edge.send(true))).toEqual([true, true]);
  expect(await after(500, () => edge.send(false))).toEqual([true, true]);
  await after(159, () => frame.cancelPeek());
  expect(await after(500, () => frame.requestPeek())).toEqual([true, true]);
  // 160 ms until it closes and 200 for sliding away make 360. At 359 it no longer peeks but is
  // still active.
  expect(await after(359, () => frame.cancelPeek())).toEqual([false, true]);
  expect(await after(1)).toEqual([false, false]);
  await after(90, () => frame.requestPeek());
  // A sidebar that is shown for good ends the peek without the 200 ms of sliding away.
  expect(await after(0, () => frame.toggleSidebar())).toEqual([false, false]);
});

test("a pointer that leaves while the pictures are taken gets no peek", async () => {
  vi.useFakeTimers();
  const { frame, runtime } = startFrame();
  // The pointer leaves after the delay has run out, while `prepare` is still waited for.
  vi.spyOn(runtime.tabs.snapshots, "refreshVisible").mockImplementation(async () => {
    frame.cancelPeek();
    return [];
  });
  frame.hideSidebar();
  frame.requestPeek();
  await vi.advanceTimersByTimeAsync(90);
  expect(frame.sidebarPeeking).toBe(false);
});

test("the window's buttons sit in the sidebar only on a Mac that is not in full screen", () => {
  const { frame, runtime, fullScreen } = startFrame();
  Object.assign(runtime, { platform: "desktop" });
  const sides = () => [frame.windowControlsInSidebarHeader, frame.controlsOnRight];
  expect(sides()).toEqual([false, true]);
  frame.setControlsLayout("mac");
  expect(sides()).toEqual([true, false]);
  // Full screen takes the buttons out of the sidebar's header, but does not move them to the
  // right.
  fullScreen.send(true);
  expect(sides()).toEqual([false, false]);
});

test.each([
  [" New ", [["t", "New"]]],
  [" ", [["t", "Untitled"]]],
  ["Old ", []],
])("a thread named Old that is renamed to '%s' writes %j", async (typed, writes) => {
  const { frame, runtime } = startFrame();
  const rename = vi.spyOn(runtime.thread, "renameThread").mockResolvedValue();
  frame.startEditingThread("t", "Old");
  frame.updateEditingThreadValue(typed);
  // The second commit finds no thread being edited, because the first clears it before it waits.
  // Each case therefore writes once at most.
  await Promise.all([frame.commitEditingThread(), frame.commitEditingThread()]);
  expect(rename.mock.calls).toEqual(writes);
});
