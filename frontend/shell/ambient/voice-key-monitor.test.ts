/*
 * Drives a `VoiceKeyMonitor` by hand and compares the edges it reports with those expected. A
 * plain `EventEmitter` stands in for the keyboard hook, so a test emits key events itself and they
 * arrive synchronously. `startMonitor` returns a monitor that is already listening, with `edges`
 * filling as keys are pressed. Its trace goes to a folder of its own, which is removed when the
 * test ends.
 */
import { EventEmitter } from "node:events";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import type { Flagsmon } from "./key-add-ons.ts";
import { VoiceKeyMonitor } from "./voice-key-monitor.ts";

/**
 * Any distinct positive numbers would do, as `press` uses the sign to tell down from up.
 */
const UiohookKey = { MetaRight: 1, CtrlRight: 2, Escape: 3 };
const letter = 40;

function startMonitor(platform: string, flagsmon: Flagsmon | null = null) {
  const folder = mkdtempSync(join(tmpdir(), "voice-key-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const traceFile = join(folder, "trace.log");
  const uIOhook = Object.assign(new EventEmitter(), { start() {}, stop: vi.fn() });
  const edges: string[] = [];
  const addOns = { loadUiohook: () => ({ uIOhook, UiohookKey }), loadFlagsmon: () => flagsmon };
  // With the time fixed at 0, each trace line begins with 00:00:00.000.
  const monitor = new VoiceKeyMonitor(addOns, platform, traceFile, {
    now: 0,
    after: () => () => {},
  });
  monitor.start((edge) => edges.push(edge));
  /** Negative for a key that is let go. */
  const press = (...keys: number[]) => {
    for (const key of keys) uIOhook.emit(key > 0 ? "keydown" : "keyup", { keycode: Math.abs(key) });
  };
  return { monitor, edges, press, uIOhook, readTrace: () => readFileSync(traceFile, "utf8") };
}

// The held key sends three keydowns, [2, 2, 2, -2], and still yields one "down" and one "up".
test.each([
  ["linux", "held", [2, 2, 2, -2], ["down", "up"]],
  ["linux", "held while another key is pressed", [2, letter, -letter, -2], ["down", "other", "up"]],
  ["linux", "let go after Escape", [2, 3, -2], ["down", "esc", "up"]],
  ["linux", "only let go", [-2, letter], []],
  ["win32", "beside the key of another system", [1, -1, 3], ["esc"]],
  ["darwin", "beside Escape, which is another's there", [1, -1, 3, 2], ["down", "up"]],
])("on %s a key %s", (platform, _, keys, expected) => {
  const { edges, press } = startMonitor(platform);
  press(...keys);
  expect(edges).toEqual(expected);
});

test("macOS asks the user once, and gives Escape up while the assistant is open", () => {
  let pressEscape = () => {};
  const flagsmon = {
    start() {},
    ensureAccessibilityTrust: vi.fn((_prompt: boolean) => false),
    startEscapeTap: vi.fn((press: () => void) => {
      pressEscape = press;
      return true;
    }),
    stopEscapeTap: vi.fn(),
  };
  const { monitor, edges, readTrace } = startMonitor("darwin", flagsmon);
  // The silent check answers false, so a second call with `true` prompts the user.
  expect(flagsmon.ensureAccessibilityTrust.mock.calls).toEqual([[false], [true]]);
  monitor.setConsumeEscape(true);
  monitor.setConsumeEscape(true);
  pressEscape();
  expect(edges).toEqual(["esc"]);
  expect(flagsmon.startEscapeTap).toHaveBeenCalledOnce();
  // Stopping also ends the Escape tap, though nobody called `setConsumeEscape(false)`.
  monitor.stop();
  expect(flagsmon.stopEscapeTap).toHaveBeenCalledOnce();
  expect(readTrace()).toContain("00:00:00.000 escape tap started=true\n");
});

test("what stops starts anew with another listener", () => {
  const { monitor, edges, press, uIOhook } = startMonitor("linux");
  const later: string[] = [];
  // The first listener still holds the monitor, so this call changes nothing and `later` stays
  // empty until after `stop`.
  monitor.start((edge) => later.push(edge));
  press(2, -2);
  monitor.stop();
  press(2, -2);
  monitor.start((edge) => later.push(edge));
  press(2);
  expect([edges, later]).toEqual([["down", "up"], ["down"]]);
  expect(uIOhook.stop).toHaveBeenCalledOnce();
});
