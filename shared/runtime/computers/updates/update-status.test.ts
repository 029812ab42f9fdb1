/*
 * Checks what a view gets from updateStatusOf, with a real store and a plain installer whose phase
 * is set by hand. The table covers texts, tone and button for six states; the later tests cover
 * what the button runs and how the version is put together.
 */
import { expect, test, vi } from "vitest";
import { AppUpdater } from "./app-updater.ts";
import { updateStatusOf } from "./update-status.ts";
import { UpdatesStore } from "./updates-store.ts";

function openStore() {
  const store = new UpdatesStore();
  const installer = new AppUpdater("full-app");
  store.registerInstaller(installer);
  return { store, installer };
}

// The columns are the change of phase, title, tone, button label and whether the button is
// disabled. The progress case also pins the rounding: 42.3 is shown as 42%.
test.each<[(installer: AppUpdater) => void, string, string, string, boolean]>([
  [() => {}, "App is up to date", "neutral", "Check for updates", false],
  [
    (one) => one.markChecking(),
    "Checking for updates...",
    "neutral",
    "Checking for updates...",
    true,
  ],
  [
    (one) => one.markAvailable({ versionLabel: "2" }),
    "Version 2 available",
    "info",
    "Download",
    false,
  ],
  [(one) => one.markDownloading(42.3), "Downloading...", "info", "Downloading... 42%", true],
  [(one) => one.markDownloaded(), "Ready to install", "success", "Restart", false],
  [(one) => one.markError(""), "Update check failed", "danger", "Check for updates", false],
])("after %s it says %j in the tone %s and offers %j", (mark, title, tone, label, isDisabled) => {
  const { store, installer } = openStore();
  mark(installer);
  expect(updateStatusOf(store)).toMatchObject({ title, tone, action: { label, isDisabled } });
});

test("the button does the next step", async () => {
  const { store, installer } = openStore();
  // The spies sit on the installer, so a press is counted whether it came through the store or
  // directly.
  const steps = (["checkForUpdates", "downloadUpdate", "applyUpdate"] as const).map((step) =>
    vi.spyOn(installer, step),
  );
  const press = async () => {
    await updateStatusOf(store).action?.run();
    // Counts add up over the presses, so each expectation differs from the one before by a single
    // call.
    return steps.map(({ mock }) => mock.calls.length);
  };
  expect(await press()).toEqual([1, 0, 0]);
  installer.markAvailable();
  expect(await press()).toEqual([1, 1, 0]);
  installer.markDownloaded();
  expect(await press()).toEqual([1, 1, 1]);
});

test("without an installer there is a version and no button", () => {
  const store = new UpdatesStore();
  store.setInstalledInfo({ installedBuild: "77" });
  expect(updateStatusOf(store)).toMatchObject({
    title: "App is up to date",
    version: "77",
    action: null,
  });
  // The second call names no build, so 77 from the first one stays and both parts are shown.
  store.setInstalledInfo({ installedVersion: "2.0" });
  expect(updateStatusOf(store).version).toBe("2.0 (77)");
});
