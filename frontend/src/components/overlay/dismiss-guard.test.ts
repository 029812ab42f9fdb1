/*
 * Plays a press and a dismissal at set times on a fake clock, then asks the guard whether the
 * click is ignored.
 */
import type { MouseEvent } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { DismissGuard } from "./dismiss-guard.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * A detail above zero marks a click of the pointer.
 */
const click = { detail: 1 } as MouseEvent;

test.each([
  [
    "the press that dismisses, once held down for long",
    { press: 0, dismissal: 5, click: 900 },
    true,
  ],
  ["a press of which the panel heard first", { dismissal: 0, press: 20, click: 100 }, true],
  ["the next press, however soon", { dismissal: 0, press: 120, click: 200 }, false],
])("what a button makes of %s", (_name, times, isIgnored) => {
  const guard = new DismissGuard();
  const steps = {
    press: () => guard.notePress(),
    dismissal: () => guard.noteDismissed(),
    click() {},
  };
  const inOrder = Object.entries(times).sort(([, a], [, b]) => a - b);
  const start = performance.now();
  for (const [step, at] of inOrder) {
    vi.advanceTimersByTime(start + at - performance.now());
    // The date goes back an hour before each step while performance.now keeps counting, so a guard
    // that used the date would get the order wrong.
    vi.setSystemTime(Date.now() - 3_600_000);
    steps[step as keyof typeof steps]();
  }
  expect(guard.ignores(click)).toBe(isIgnored);
});
