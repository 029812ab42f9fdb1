/*
 * Checks what the user sees while the app is asked to open, and the three ways in which that ends:
 * another reported state, the time limit, and a refusal.
 */
import { expect, test, vi } from "vitest";
import { openTestPanel } from "./testing.ts";

async function openApp(from: string, answer?: () => unknown) {
  const opened = await openTestPanel(answer);
  opened.changeRow({ app_lifecycle_state: from });
  const { appLifecycle } = opened.panel;
  const shown = () => [appLifecycle.stateFor("c"), appLifecycle.rowActionsFor("c")?.label];
  const request = appLifecycle.openApp("c");
  // Dropped, as the first request is still pending; the test below counts a single POST.
  void appLifecycle.openApp("c");
  expect(shown()).toEqual(["starting", "Opening app…"]);
  return { ...opened, request, shown };
}

test.each([
  { from: "closed", to: "starting", label: "Starting…" },
  { from: "closed", to: "crash-looping", label: "Retry" },
  { from: "crash-looping", to: "open", label: "Close app" },
])("a request to open the $from app ends when it is $to", async ({ from, to, label }) => {
  const { changeRow, request, requests, shown } = await openApp(from);
  await Promise.resolve();
  // Whether this comes before or after the answer makes no difference, as the request compares
  // with the state it read at its start.
  changeRow({ app_lifecycle_state: to });
  await request;
  expect(shown()).toEqual([to, label]);
  expect(requests).toEqual(["POST /spaces/home/computers/c/rpc"]);
});

test("an app that crashes at once can be tried again after a minute, and a refused request at once", async () => {
  // Fakes only what the time limit runs on, so 60 seconds pass at once.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const silent = await openApp("crash-looping");
  await vi.advanceTimersByTimeAsync(60_000);
  await silent.request;
  vi.useRealTimers();
  expect(silent.shown()).toEqual(["crash-looping", "Retry"]);

  const refused = await openApp("closed", () => {
    throw new Error("It is offline.");
  });
  await refused.request;
  expect(refused.shown()).toEqual(["closed", "Open app"]);
  expect(refused.toasts).toEqual(["error: Couldn't change app state: It is offline."]);
});
