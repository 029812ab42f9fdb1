/*
 * Feeds an AppWebView the reports a host would send and moves fake time forward, to see when it
 * loads again, gives up or becomes idle. Each test gets its own view from opened, whose tell
 * passes reports on in the order given, and whose reload only counts calls, so a new load never
 * finishes until the test says so.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { AppViewReport } from "../../../types/app-view.ts";
import { AppWebView } from "./app-web-view.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function opened() {
  const view = new AppWebView();
  const reload = vi.fn();
  const close = view.open(url, { reload });
  const tell = (...events: AppViewReport[]) => {
    for (const event of events) view.handleEvent(event);
  };
  return { view, reload, close, tell };
}

const url = "http://board.localhost/";
const finished: AppViewReport = { kind: "did-finish-load" };
const unavailable: AppViewReport = {
  kind: "http-error",
  payload: { statusCode: 503, statusText: "", url },
};
const failure = (isMainFrame: boolean, errorCode = -310): AppViewReport => ({
  kind: "did-fail-load",
  payload: { errorCode, errorDescription: "Too many redirects", validatedURL: url, isMainFrame },
});

test("a page behind a failing gateway is loaded again, ever later, and fails in the end", () => {
  const { view, reload, tell } = opened();
  // The waits are 1000 ms doubled per retry; handleHttpError counts up as it schedules, so the
  // fourth retry waits 1000 * 2 ** 3 = 8000.
  for (const wait of [1000, 2000, 4000, 8000]) {
    reload.mockClear();
    // The error has a page and a title of its own.
    tell(unavailable, { kind: "page-title-updated", payload: { title: "503" } }, finished);
    vi.advanceTimersByTime(wait - 1);
    expect([view.loadStatus, view.pageTitle, reload.mock.calls.length]).toEqual([
      "loading",
      null,
      0,
    ]);
    vi.advanceTimersByTime(1);
    expect(reload).toHaveBeenCalledOnce();
  }
  // Four retries are used up, so this fifth 503 fails at once, and the finished load after it must
  // not turn the error into ready.
  tell(unavailable, finished);
  expect([view.loadStatus, view.lastError]).toEqual(["error", "Server returned 503."]);
  view.reload();
  tell(finished);
  expect([view.loadStatus, view.lastError]).toEqual(["ready", null]);
});

test("only the page itself can fail, or not come at all", () => {
  const { view, close, tell } = opened();
  tell(failure(false));
  // Code -3 is an aborted load. Neither this nor the failure of an inner frame stops the timeout
  // that open has started.
  tell(failure(true, -3));
  expect(view.loadStatus).toBe("loading");
  vi.advanceTimersByTime(60_000);
  expect([view.loadStatus, view.lastError]).toEqual(["error", "Draft preview load timed out"]);
  view.reload();
  tell(failure(true));
  expect(view.lastError).toBe("Too many redirects");
  view.reload();
  // Codes from -199 to -100 count as a silent server, so the text of the event is replaced.
  tell(failure(true, -102));
  expect(view.lastError).toBe("The app does not answer.");
  close();
  vi.advanceTimersByTime(60_000);
  expect([view.loadStatus, view.currentUrl]).toEqual(["idle", null]);
});
