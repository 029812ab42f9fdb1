// @vitest-environment happy-dom
import { expect, onTestFinished, test, vi } from "vitest";
import { MemoryAccounts } from "../../platforms/bridge/memory-accounts.ts";
import { installMemoryBridge } from "../../platforms/bridge/memory-bridge.ts";
import { DesktopAppRuntime } from "../../platforms/desktop/desktop-app-runtime.ts";
import { noSyncEngine, testRuntime } from "../../testing.ts";

const system = {
  isDefault: vi.fn(async () => false),
  requestDefault: vi.fn(async () => false),
};

/** The store of a window whose shell can ask the system. */
function openWindow() {
  installMemoryBridge({ accounts: new MemoryAccounts(), defaultBrowser: system });
  const importAnalyticsSdk = () => import("#platform/analytics/sdk.ts");
  const runtime = new DesktopAppRuntime({ loadSyncEngine: noSyncEngine, importAnalyticsSdk });
  const { defaultBrowser } = runtime;
  defaultBrowser.init();
  onTestFinished(() => {
    defaultBrowser.close();
    localStorage.clear();
  });
  return defaultBrowser;
}

test("the prompt shows only once the system says no, and stays away until the next sign-in", async () => {
  const store = openWindow();
  expect(store.shouldPromptDefault).toBe(false);
  await vi.waitFor(() => expect(store.shouldPromptDefault).toBe(true));
  store.dismissPrompt();
  const next = openWindow();
  await next.checkStatus();
  expect([store.shouldPromptDefault, next.shouldPromptDefault]).toEqual([false, false]);
  next.clearPromptDismissal();
  expect(next.shouldPromptDefault).toBe(true);

  system.isDefault.mockRejectedValueOnce(new Error("no answer"));
  await next.checkStatus();
  expect([next.isDefault, next.shouldPromptDefault]).toEqual([null, false]);
});

test("it looks again whenever the page comes into view, as the system's settings may have changed it", async () => {
  const store = openWindow();
  await vi.waitFor(() => expect(store.isDefault).toBe(false));
  system.isDefault.mockResolvedValueOnce(true);
  document.dispatchEvent(new Event("visibilitychange"));
  await vi.waitFor(() => expect(store.isDefault).toBe(true));
});

test("a request may fail, and be made again", async () => {
  const store = openWindow();
  system.requestDefault.mockRejectedValueOnce(new Error("refused"));
  await store.requestDefault();
  expect(store.isDefault).not.toBe(true);
  system.requestDefault.mockResolvedValueOnce(true);
  await store.requestDefault();
  expect(store.isDefault).toBe(true);
});

test("without a shell that can ask, nothing is offered or asked", async () => {
  const { defaultBrowser } = testRuntime();
  defaultBrowser.init();
  await defaultBrowser.requestDefault();
  expect(defaultBrowser).toMatchObject({ isAvailable: false, isDefault: null });
});
