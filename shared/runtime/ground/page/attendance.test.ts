// @vitest-environment happy-dom
import { reaction } from "mobx";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { Attendance } from "./attendance.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("a page is attended for five minutes after each key or move, while it is in view", () => {
  const attendance = new Attendance();
  onTestFinished(attendance.follow());
  const news: boolean[] = [];
  onTestFinished(
    reaction(
      () => attendance.isAttended,
      (isAttended) => news.push(isAttended),
    ),
  );
  const view = vi.spyOn(document, "visibilityState", "get").mockReturnValue("visible");
  onTestFinished(() => view.mockRestore());
  expect(attendance.isAttended).toBe(false);

  dispatchEvent(new Event("pointermove"));
  expect(news).toEqual([true]);
  vi.advanceTimersByTime(299_999);
  expect(attendance.isAttended).toBe(true);
  vi.advanceTimersByTime(1);
  expect(attendance.isAttended).toBe(false);

  dispatchEvent(new Event("keydown"));
  view.mockReturnValue("hidden");
  document.dispatchEvent(new Event("visibilitychange"));
  view.mockReturnValue("visible");
  document.dispatchEvent(new Event("visibilitychange"));
  expect(news).toEqual([true, false, true]);

  const hasFocus = vi.spyOn(document, "hasFocus").mockReturnValue(false);
  onTestFinished(() => hasFocus.mockRestore());
  dispatchEvent(new Event("blur"));
  vi.advanceTimersByTime(1000);
  expect(attendance.awayMs).toBe(1000);
});
