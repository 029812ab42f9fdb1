// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { UpdateStatusEvent } from "../../../types/updates.ts";
import type { ToastMessage } from "../../ground/toasts/toast-store.ts";
import { installMemoryBridge } from "../../platforms/bridge/memory-bridge.ts";
import { MemoryUpdate } from "../../platforms/bridge/memory-update.ts";
import { memoryStorage, testRuntime } from "../../testing.ts";
import { DesktopUpdatesStore } from "./desktop-updates-store.ts";

/**
 * Stands for one window. Calls that are given the same `entries` act as windows that share one
 * storage, or as a later start on it. The renderer is set before `init`, so that toasts raised
 * during the start are collected too.
 */
function startWindow(entries = new Map<string, string>()) {
  const runtime = testRuntime({}, { baseStorage: memoryStorage(entries) });
  const toasts: ToastMessage[] = [];
  runtime.toast.setRenderer({ present: (toast) => void toasts.push(toast), dismiss: () => {} });
  const store = new DesktopUpdatesStore(runtime);
  store.init();
  return { store, toasts, entries };
}

// Each state names only the fields that matter for its case. 42.26 percent becomes 42.3, as
// progress is rounded to one decimal. The two failures differ in their text, and the thrown
// error's own "gone" is not what `lastError` holds.
test.each<[UpdateStatusEvent | Error | null, object]>([
  [null, { phase: "up-to-date" }],
  [
    { status: "available", version: "2" },
    { phase: "available", availableVersion: "2" },
  ],
  [
    { status: "downloading", percent: 42.26 },
    { phase: "downloading", progressPercent: 42.3 },
  ],
  [{ status: "downloaded" }, { requiresRestart: true, applyActionLabel: "Relaunch" }],
  [{ status: "error" }, { phase: "error", lastError: "Tovane could not fetch update state." }],
  [new Error("gone"), { lastError: "Tovane could not start the desktop update check." }],
])("follows a check that ends in %j", async (outcome, state) => {
  installMemoryBridge({ update: new MemoryUpdate() }).update.outcome = outcome;
  const { store } = startWindow();
  await store.checkForUpdates();
  expect(store.activeInstaller).toMatchObject(state);
});

test("is up to date without a shell, and installs nothing", async () => {
  const { store } = startWindow();
  expect([await store.checkForUpdates(), await store.applyUpdate()]).toEqual(["up-to-date", false]);
});

test("offers each version once, and keeps quiet when its installation has failed", () => {
  const { update } = installMemoryBridge({ update: new MemoryUpdate() });
  const { store, toasts, entries } = startWindow();
  for (const version of ["2", "2", "3"]) {
    update.status.send({ status: "downloaded", version, releaseNotes: "Notes" });
  }
  // The repeated "2" adds no toast, so the second toast is that of version "3".
  expect(toasts).toHaveLength(2);
  update.status.send({ status: "error" });

  const [whatsNew, relaunch] = toasts[1]?.actions ?? [];
  whatsNew?.onClick?.();
  relaunch?.onClick?.();
  expect([store.releaseNotesModalKind, update.installs]).toEqual(["pre", 1]);
  // Relaunching has left a record of the version for the next start.
  expect(JSON.parse(entries.get("post-update-info") ?? "")).toMatchObject({ version: "3" });

  // The next start on the same storage finds that record, shows no toast for it and removes it.
  expect(startWindow(entries).toasts).toEqual([]);
  expect(entries.has("post-update-info")).toBe(false);
});

// The title comes from the first-level heading, even below an "## Old", and the description is the
// first sentence under it. The dot in ".5" ends no sentence. Where a list follows the heading,
// both texts fall back to the general ones, the title included.
test.each([
  [
    "# Faster sync\n\nThreads load twice as fast. Also fixes.",
    "Faster sync",
    "Threads load twice as fast.",
  ],
  ["## Old\ntext\n# New\r\n.5 times faster. Yes", "New", ".5 times faster. Yes"],
  [
    "# Faster sync\n\n- a list",
    "Tovane has been updated",
    "You're now running the latest version.",
  ],
])("tells one window of an update with the notes %j", (releaseNotes, title, description) => {
  const info = JSON.stringify({ version: "3", releaseNotes, previousVersion: "0.0.1" });
  // The record must be in storage before the window starts, as the toast is expected right after
  // `init`.
  const { store, toasts, entries } = startWindow(new Map([["post-update-info", info]]));
  expect(toasts).toMatchObject([{ title, description }]);
  toasts[0]?.actions?.[0]?.onClick?.();
  expect(store).toMatchObject({ releaseNotesModalKind: "post", releaseNotes });
  // The first window has used up the record, so a second one on the same storage stays quiet.
  expect(startWindow(entries).toasts).toEqual([]);
});
