// @vitest-environment happy-dom
import { observable, runInAction } from "mobx";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { tellOfUnstoredWork } from "../../ground/page/unstored-work.ts";
import { testRuntime } from "../../testing.ts";
import { renewOldPage } from "./renew-old-page.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  sessionStorage.clear();
});

/** A page of build 5 that has just started. */
function openPage() {
  document.head.innerHTML = `<meta name="tovane-build" content="5">`;
  const reload = vi.spyOn(location, "reload").mockClear().mockReturnValue();
  const syncStatus = observable({ serviceBuild: undefined as number | undefined });
  const unsent = { isAtRisk: false, flush: async () => {} };
  const stop = renewOldPage(testRuntime({ syncStatus, unsent }));
  onTestFinished(() => {
    stop();
    reload.mockRestore();
  });
  const answer = async (build: number, afterMs = 10_000) => {
    await vi.advanceTimersByTimeAsync(afterMs);
    runInAction(() => Object.assign(syncStatus, { serviceBuild: build }));
    await vi.advanceTimersByTimeAsync(0);
  };
  const write = (sign = "input") => window.dispatchEvent(new Event(sign));
  return { reload, answer, unsent, write };
}

test("a page loads anew when the service's first answer tells of a newer build, once for each", async () => {
  for (const [build, loads] of [
    [4, 0],
    [5, 0],
    [6, 1],
    // That has not helped, and the older of two services behind one address is no reason either.
    [6, 0],
    [7, 1],
    [6, 0],
  ] as const) {
    const { reload, answer } = openPage();
    await answer(build);
    expect([build, reload.mock.calls.length]).toEqual([build, loads]);
  }
});

test("a page that was open before the update goes on", async () => {
  const { reload, answer } = openPage();
  await answer(5);
  await answer(6);
  expect(reload).not.toHaveBeenCalled();
});

test("it waits for who writes, and for words that would be lost", async () => {
  const { reload, answer, unsent, write } = openPage();
  write();
  await answer(6, 9000);
  // As in a terminal.
  write("keydown");
  await vi.advanceTimersByTimeAsync(9000);
  unsent.isAtRisk = true;
  await vi.advanceTimersByTimeAsync(9000);
  unsent.isAtRisk = false;
  const store = tellOfUnstoredWork(testRuntime(), () => true);
  await vi.advanceTimersByTimeAsync(9000);
  expect(reload).not.toHaveBeenCalled();
  store();
  await vi.advanceTimersByTimeAsync(1000);
  expect(reload).toHaveBeenCalledOnce();
});

test("it goes on once the user has been in the page of an app, also after a look elsewhere", async () => {
  const { reload, answer, write } = openPage();
  write();
  const focus = vi.spyOn(document, "activeElement", "get");
  focus.mockReturnValue(document.createElement("iframe"));
  const look = vi.spyOn(document, "hasFocus").mockReturnValue(false);
  onTestFinished(() => [focus, look].forEach((spy) => void spy.mockRestore()));
  await answer(6, 0);
  focus.mockReturnValue(document.body);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(reload).not.toHaveBeenCalled();
});
