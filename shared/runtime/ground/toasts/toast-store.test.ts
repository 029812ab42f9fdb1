/*
 * Checks how long the toast store keeps a toast, and that it keeps none once a renderer is set.
 * Fake timers stand in for the clock, so a test can stop one millisecond before a toast ends.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type ToastMessage, ToastStore } from "./toast-store.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const undo = () => {};

// All rows but the last rely on the default time of their method; "chosen" shows that a given
// duration wins over the 5000 of an error.
test.each<[string, (toasts: ToastStore) => string, number]>([
  ["info", (toasts) => toasts.info("a"), 3000],
  ["success", (toasts) => toasts.success("a"), 3000],
  ["error", (toasts) => toasts.error("a"), 5000],
  ["undo", (toasts) => toasts.undo("a", undo), 5000],
  ["custom", (toasts) => toasts.custom({ message: "a", title: "b" }), 3000],
  ["chosen", (toasts) => toasts.error("a", 100), 100],
])("shows a toast (%s) for its time", (_, show, duration) => {
  const toasts = new ToastStore();
  show(toasts);
  // For 3000, the toast is still there at 2999 and gone at 3000.
  vi.advanceTimersByTime(duration - 1);
  expect(toasts.messages).toHaveLength(1);
  vi.advanceTimersByTime(1);
  expect(toasts.messages).toHaveLength(0);
});

test("keeps a toast without a duration until it is dismissed", () => {
  const toasts = new ToastStore();
  // Only undefined brings in the default, so 0 arrives as 0 and starts no timer.
  const id = toasts.info("update ready", 0);
  vi.runAllTimers();
  expect(toasts.messages.map((toast) => toast.id)).toEqual([id]);
  toasts.dismiss(id);
  expect(toasts.messages).toHaveLength(0);
});

test("hands toasts to the renderer and keeps none", () => {
  const toasts = new ToastStore();
  const rendered: ToastMessage[] = [];
  const dismiss = vi.fn();
  toasts.setRenderer({ present: (toast) => void rendered.push(toast), dismiss });
  toasts.undo("Deleted", undo);
  toasts.dismiss(toasts.error("Failed"));

  expect(toasts.messages).toHaveLength(0);
  // With a renderer the store returns before it sets a timer, so the duration is left to the
  // renderer.
  expect(vi.getTimerCount()).toBe(0);
  expect(rendered).toMatchObject([
    { message: "Deleted", type: "undo", onUndo: undo },
    { message: "Failed", type: "error" },
  ]);
  expect(rendered[0]?.id).not.toBe(rendered[1]?.id);
  expect(dismiss.mock.calls).toEqual([[rendered[1]?.id]]);
});
