import { observable, runInAction } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { AppViewEvent, AppViewState, AppViewsBridge } from "../../../types/app-view.ts";
import { Listeners } from "../../ground/stores/listeners.ts";
import { AppWebView } from "./app-web-view.ts";
import { NativeAppPage } from "./native-app-page.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const url = "http://board.localhost/?tovane_preview_token=1";
const bounds = { x: 1, y: 2, width: 300, height: 200 };

/** A page whose view may have been there before. */
function nativePage(state?: AppViewState) {
  const asked: [operation: string, request: object][] = [];
  const events = new Listeners<AppViewEvent>();
  // Answers to whatever operation name the page calls. `onEvent` is the exception, because `open`
  // hands its result straight to the disposers and cannot wait for a promise.
  const views = new Proxy({} as AppViewsBridge, {
    get: (_, operation: string) =>
      operation === "onEvent"
        ? events.add
        : async (request: object) => {
            // Runs during the call itself, before the promise settles, so tests without `await`
            // can check the requests at once.
            asked.push([operation, request]);
            return { ok: true, state };
          },
  });
  const view = new AppWebView();
  const activatePane = vi.fn();
  // Must be observable: the page sends `setName` from an autorun, which reruns only when a tracked
  // name changes.
  const owner = observable({ name: "Board", partition: "persist:apps", activatePane });
  const page = new NativeAppPage(views, "tab", view, owner);
  const tell = (event: object) => events.send({ tabId: "tab", ...event } as AppViewEvent);
  const askedSince = () => asked.splice(0).map(([operation]) => operation);
  return { activatePane, asked, askedSince, owner, page, tell, view };
}

const failure = {
  kind: "did-fail-load",
  payload: { errorCode: -2, errorDescription: "", validatedURL: url, isMainFrame: true },
} as const;

test("the view loads what is another page, and hears of each place once", () => {
  const { activatePane, asked, askedSince, page, tell, view } = nativePage();
  page.open(url, 0);
  expect(asked).toEqual([
    ["createView", { tabId: "tab", url, partition: "persist:apps" }],
    ["setName", { tabId: "tab", name: "Board" }],
  ]);
  askedSince();
  tell({ kind: "did-finish-load" });
  expect(activatePane).not.toHaveBeenCalled();
  tell({ kind: "focus" });
  expect(activatePane).toHaveBeenCalledOnce();
  // Replaces the token's digit. Only the query differs and the `pageKey` is still 0, so no
  // `loadURL` follows.
  page.open(url.replace("1", "2"), 0);
  // The bounds are a new object in each round, yet one `resize` goes out, since places are
  // compared as JSON text.
  for (let frame = 0; frame < 3; frame++) {
    page.setBounds({ ...bounds });
    page.setVisible(true);
  }
  expect([askedSince(), view.loadStatus]).toEqual([["resize", "showView"], "ready"]);
  page.open(url, 1);
  expect([askedSince(), view.loadStatus]).toEqual([["loadURL"], "loading"]);

  page.close();
  // The first `close` has cleared `shown` and dropped the listener, so the second one,
  // `setVisible` and the late event change nothing.
  page.close();
  page.setVisible(false);
  tell({ kind: "did-finish-load" });
  expect([askedSince(), view.loadStatus]).toEqual([["destroyView"], "idle"]);
  page.open(url, 1);
  // The same bounds as before are sent again, because closing also forgot the last place.
  page.setBounds(bounds);
  expect(askedSince()).toEqual(["createView", "setName", "resize"]);
});

test("the view hears of another name, and leads back from another site when it is refreshed", () => {
  const { asked, askedSince, owner, page, tell, view } = nativePage();
  page.open(url, 0);
  askedSince();
  runInAction(() => {
    owner.name = "Ideas";
  });
  tell({ kind: "url-updated", payload: { url: "http://board.localhost/7" } });
  view.reload();
  // Another origin than the opened address, so the reload becomes a `loadURL` back to it; `/7`
  // above shares the origin and is simply reloaded.
  tell({ kind: "url-updated", payload: { url: "https://elsewhere.example/" } });
  view.reload();
  expect(asked).toEqual([
    ["setName", { tabId: "tab", name: "Ideas" }],
    ["reload", { tabId: "tab" }],
    ["loadURL", { tabId: "tab", url }],
  ]);
});

test("a page that was there before stays, and counts as used", async () => {
  const state = { url: "http://board.localhost/7", title: "Board", isLoading: false };
  const ready = nativePage({ ...state, failure: null, isDevToolsOpen: true });
  ready.page.open(url, 0);
  // Moves the clock by nothing but lets pending promises settle, so the answer to `createView`
  // reaches `resume`.
  await vi.advanceTimersByTimeAsync(0);
  const { view } = ready;
  expect([view.loadStatus, view.currentUrl, view.pageTitle]).toEqual(["ready", state.url, "Board"]);
  expect([view.isUsed, view.isDevToolsOpen, ready.askedSince()]).toEqual([
    true,
    true,
    ["createView", "setName"],
  ]);

  // An `http-error` is shown but starts no recovery; only `did-fail-load` does.
  const payload = { statusCode: 404, statusText: "", url };
  const failure = { kind: "http-error", payload } as const;
  const failed = nativePage({ ...state, failure, isDevToolsOpen: false });
  failed.page.open(url, 0);
  await vi.advanceTimersByTimeAsync(0);
  expect(failed.view.lastError).toBe("Server returned 404.");
});

test("a page that has failed before the client was there is loaded once more too", async () => {
  const state = { url, title: "", isLoading: false, isDevToolsOpen: false };
  const { askedSince, page, view } = nativePage({ ...state, failure });
  page.open(url, 0);
  await vi.advanceTimersByTimeAsync(0);
  expect([askedSince(), view.loadStatus]).toEqual([["createView", "setName", "reload"], "loading"]);
});

test("a page that fails is loaded once more, and again when it has stood for a while", () => {
  const { askedSince, page, tell, view } = nativePage();
  page.open(url, 0);
  askedSince();
  tell(failure);
  expect([askedSince(), view.loadStatus]).toEqual([["reload"], "loading"]);
  // No time has passed since the first recovery, and 0 ms is less than 30,000, so this failure
  // stands.
  tell(failure);
  expect([askedSince(), view.loadStatus, view.lastError]).toEqual([[], "error", "Load failed"]);
  view.reload();
  tell({ kind: "did-finish-load" });
  askedSince();
  // Exactly the interval: 30,000 is not less than 30,000, so the page recovers again. One
  // millisecond less would leave the error standing.
  vi.advanceTimersByTime(30_000);
  tell(failure);
  expect([askedSince(), view.loadStatus]).toEqual([["reload"], "loading"]);
});
