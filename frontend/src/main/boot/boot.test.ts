// @vitest-environment happy-dom
import { beforeEach, expect, test } from "vitest";
import {
  isBenignResizeObserverMessage,
  isForeignScriptError,
  isIgnorableRejection,
} from "./boot-error-hooks.ts";
import { BOOT_RELOAD_KEY, bootFailurePolicy, handleBootFailure } from "./boot-failure.ts";
import { requestBootOverlayDismiss } from "./boot-overlay.ts";
import { devBootReloadDue, isDevServerUrl, startBootWatch } from "./boot-watch.ts";
import { paintErrorScreens } from "./paint-error-screens.ts";

/**
 * A failure in the middle of a first start: the overlay covers an empty page and no reload has
 * been tried. The rows below override only the facts they name.
 */
const starting = {
  ignorable: false,
  overlayUp: true,
  rootHasContent: false,
  alreadyReloaded: false,
  preferReload: true,
};

test.each([
  ["reload", {}],
  ["show", { alreadyReloaded: true }],
  ["show", { preferReload: false }],
  ["dismiss", { alreadyReloaded: true, rootHasContent: true }],
  ["ignore", { overlayUp: false, rootHasContent: true }],
  ["ignore", { ignorable: true }],
] as const)("decides to %s a failure when %j", (decision, facts) => {
  expect(bootFailurePolicy({ ...starting, ...facts })).toBe(decision);
});

beforeEach(() => {
  // The overlay starts out dismissed over an empty root, so the crash test can tell that painting
  // brings it back. The fresh body also removes a screen drawn by an earlier test.
  document.body.innerHTML = '<div id="boot-overlay" data-dismissed></div><div id="root"></div>';
});

test("shows the crash screen in the overlay once a reload has not helped", () => {
  // Must come before the failure: the screen is painted by a listener for an event, and a request
  // without a listener is lost. Dispatching is synchronous, so the text can be read right after.
  paintErrorScreens();
  sessionStorage.setItem(BOOT_RELOAD_KEY, "1");
  expect(handleBootFailure({ message: "API_URL is required" })).toBe("show");
  const overlay = document.getElementById("boot-overlay");
  expect(overlay?.textContent).toContain("API_URL is required");
  expect(overlay?.hasAttribute("data-dismissed")).toBe(false);
});

test("may reload again once the page has booted", () => {
  // Installs the listener that clears the reload mark, so it has to run before the dismissal is
  // requested.
  startBootWatch();
  sessionStorage.setItem(BOOT_RELOAD_KEY, "1");
  requestBootOverlayDismiss();
  expect(sessionStorage.getItem(BOOT_RELOAD_KEY)).toBeNull();
});

// A page file in either the stack or the file name outweighs an anonymous line, as the third row
// shows. An address with only a line and column after the host counts as evaluated code. With
// nothing known, the error is taken as the page's own and not ignored.
test.each([
  ["Error: x\n    at f (https://app.test/assets/main.js:1:2)", undefined, false],
  ["Error: x\n    at <anonymous>:1:2", undefined, true],
  ["Error: x\n    at <anonymous>:1:2", "https://app.test/assets/main.js", false],
  ["Error: x\n    at https://app.test/:4:2", undefined, true],
  [undefined, undefined, false],
])("knows the page's own scripts: %j", (stack, fileName, isForeign) => {
  expect(isForeignScriptError(stack, fileName)).toBe(isForeign);
});

test("passes over what is no fault of the page", () => {
  expect(isBenignResizeObserverMessage("ResizeObserver loop limit exceeded")).toBe(true);
  expect(isIgnorableRejection(new TypeError("Failed to fetch"))).toBe(true);
  const missingModule = "Failed to fetch dynamically imported module: https://app.test/a.js";
  // A module that cannot be imported must not pass for a lost connection, or the boot's failure
  // handling would never hear of it.
  expect(isIgnorableRejection(new TypeError(missingModule))).toBe(false);
  expect(isIgnorableRejection("Failed to fetch")).toBe(false);
});

test("reloads a development page that stays empty, once", () => {
  expect(["http://localhost:4681/", "http://127.0.0.1:4680/", "x"].map(isDevServerUrl)).toEqual([
    true,
    false,
    false,
  ]);
  const empty = {
    dismissed: false,
    alreadyReloaded: false,
    rootHasContent: false,
    runtimeReady: false,
  };
  expect(devBootReloadDue(empty)).toBe(true);
  expect(devBootReloadDue({ ...empty, alreadyReloaded: true })).toBe(false);
  // The overlay is still up here, so content alone is not enough: with runtimeReady false the
  // answer would be true.
  expect(devBootReloadDue({ ...empty, rootHasContent: true, runtimeReady: true })).toBe(false);
});
