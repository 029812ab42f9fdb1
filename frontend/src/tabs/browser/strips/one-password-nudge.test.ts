// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";
import { installMemoryBridge } from "#shared/runtime/platforms/bridge/memory-bridge.ts";
import { OnePasswordNudge } from "./one-password-nudge.ts";

// The nudge keeps its flags in the page's storage, where they would outlast a test.
afterEach(() => localStorage.clear());

test("the hint is there again at once, and never after it was dismissed", async () => {
  const probeOnePasswordNudge = vi.fn(async () => ({ shouldNudge: true }));
  installMemoryBridge({ extensions: { probeOnePasswordNudge } });
  const first = new OnePasswordNudge();
  expect(first.isShown).toBe(false);
  await first.check();
  // Built after the first answer, it starts from the stored flag without a check of its own.
  const next = new OnePasswordNudge();
  expect([first.isShown, next.isShown]).toEqual([true, true]);

  // A failed probe counts as no answer, and the flag stays as it was.
  probeOnePasswordNudge.mockRejectedValueOnce(new Error("no answer"));
  await next.check();
  expect(next.isShown).toBe(true);

  // Not awaited yet, so that the dismissal falls between the question and its answer, which must
  // not bring the hint back.
  const answered = next.check();
  next.dismiss();
  await answered;
  expect([next.isShown, new OnePasswordNudge().isShown]).toEqual([false, false]);
  probeOnePasswordNudge.mockClear();
  // `first` still has its old value in memory; the check finds the dismissal in storage and
  // doesn't ask the shell.
  await first.check();
  expect([first.isShown, probeOnePasswordNudge.mock.calls]).toEqual([false, []]);
});
