// @vitest-environment happy-dom
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { MenuItem } from "#platform/desktop/contract.ts";
import type { PartitionRuntime } from "#platform/extension-runtime/contract.ts";
import { chromeTabIdFor } from "#shared/types/chrome-tab-id.ts";
import type { ExtensionSyncEntry } from "#shared/types/extension-bridge.ts";
import { pagesOf } from "../browser/testing.ts";
import { extensionHooks } from "../extensions/extension-hooks.ts";
import { ExtensionRuntime } from "../start/extension-runtime.ts";
import { argumentsOf, servingShell, settle } from "../testing.ts";

const partition = "persist:home";
const home = { profileId: "home", partition };
const siteAccess = { mode: "all-sites" as const, sites: [] };

const looks = [{ tabId: null, badge: "3" }];

let folder: string;
/** What was done with extensions, by the ids under which they run. */
let steps: string[];

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "extensions-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  steps = [];
  const runtime = join(folder, "packages/extension-runtime");
  mkdirSync(runtime, { recursive: true });
  writeFileSync(join(runtime, "package.json"), "{}");
  const modules: Record<string, unknown> = {
    "runtime-version": { getRuntimeVersion: () => "1" },
    "partition-runtime": { createPartitionRuntime: fakeRuntime },
  };
  vi.spyOn(ExtensionRuntime.prototype, "load").mockImplementation(
    async (name) => modules[name] as never,
  );
  onTestFinished(() => void vi.restoreAllMocks());
});

/** Takes any folder for an extension, whose id is the name of the bundle. */
function fakeRuntime({ partition }: { partition: string }): Partial<PartitionRuntime> {
  return {
    async bootstrapExtension(copy) {
      const manifest = JSON.parse(readFileSync(join(copy, "manifest.json"), "utf8"));
      if (manifest.broken) throw new Error("No such thing");
      return { id: manifest.id, name: manifest.name, folder: copy, manifest };
    },
    registerLoadedExtension: async ({ id }, { mode }) => void steps.push(`+${id} ${mode}`),
    setSiteAccess: (id, { mode }) => steps.push(`${id} ${mode}`),
    unloadExtension: (id) => steps.push(`-${id}`),
    loadedExtensions: { list: () => [] },
    async clearData(id) {
      steps.push(`${id} cleared`);
      return [];
    },
    action: { looks: () => looks },
    commands: {
      list: () => [],
      setShortcuts() {},
      fire: (id, name, tab) => steps.push(`${id} ${name} in ${tab}`),
    },
    async pressAction(id) {
      steps.push(`${id} pressed`);
      return { popupUrl: null, opensPanel: false };
    },
    omnibox: {
      notifyInputStarted: (id) => steps.push(`${id} started`),
      notifyInputChanged: async (_, text) => [{ content: text, description: text }],
      notifyInputEntered: (id, text) => steps.push(`${id} got ${text} in ${partition}`),
      notifyInputCancelled: (id) => steps.push(`${id} cancelled`),
      getDefaultSuggestion: () => null,
    },
    contextMenus: {
      template: (id, { clicked }) => [{ label: `${id} in ${clicked?.browserTabId}` }],
    },
    dispose() {},
  };
}

/** An extension that lies unpacked on this device. */
function extension(id: string, manifest: object = {}, bundleHash = "1"): ExtensionSyncEntry {
  const bundleDir = join(folder, `${id}-${bundleHash}`);
  mkdirSync(bundleDir, { recursive: true });
  const all = { id, name: `Name of ${id}`, ...manifest };
  writeFileSync(join(bundleDir, "manifest.json"), JSON.stringify(all));
  return {
    browserExtensionId: `row-${id}`,
    chromeExtensionId: id,
    bundleDir,
    bundleHash,
    name: id,
    siteAccess,
    installedAt: 0,
    shortcuts: {},
  };
}

function serve(options: Parameters<typeof servingShell>[0] = {}) {
  const { host, shell, openWindow } = servingShell({ resourcesPath: folder, ...options });
  const copies = (of = partition) => readdirSync(shell.appData.partition.extensionRuntimeRoot(of));
  return { host, shell, openWindow, copies };
}

test("a partition runs what its windows want, from copies of its own", async () => {
  const { openWindow, copies } = serve();
  const { browser } = (await openWindow()).tovane;
  const sync = (...extensions: ExtensionSyncEntry[]) =>
    browser.syncExtensions({ ...home, extensions });
  const [a, b] = [extension("a"), extension("b")];
  // Two that start together would else both install, and one remove what the other loads.
  await Promise.all([sync(a, b), sync(a, b)]);
  expect(steps).toEqual(["+a all-sites", "+b all-sites", "a all-sites", "b all-sites"]);
  expect(copies()).toEqual(["row-a", "row-b"]);

  steps = [];
  const onClick = { ...a, siteAccess: { mode: "on-click" as const, sites: [] } };
  await sync(onClick, extension("b", { version: "2" }, "2"));
  expect(steps).toEqual(["a on-click", "-b", "+b all-sites"]);

  steps = [];
  const running = await sync(extension("c", { broken: true }), extension("d"));
  expect(running).toMatchObject([{ extensionId: "d" }]);
  expect(steps).toEqual(["-a", "-b", "+d all-sites"]);
  await sync();
  expect(copies()).toEqual([]);
});

test("an extension that was removed elsewhere and installed again finds none of its old data", async () => {
  const { openWindow } = serve();
  const { browser } = (await openWindow()).tovane;
  const first = extension("a");
  for (const extensions of [[first], [], [first], []])
    await browser.syncExtensions({ ...home, extensions });
  expect(steps).toEqual(["+a all-sites", "-a", "+a all-sites", "-a"]);
  steps = [];
  await browser.syncExtensions({
    ...home,
    extensions: [{ ...first, browserExtensionId: "row-new" }],
  });
  expect(steps).toEqual(["+a all-sites", "a cleared"]);
});

test("the client hears what a manifest says of button and keyword", async () => {
  const { openWindow } = serve();
  const { browser } = (await openWindow()).tovane;
  const actions = await browser.syncExtensions({
    ...home,
    extensions: [
      extension("a", {
        action: { default_title: "Read", default_popup: "" },
        options_ui: { page: "options.html" },
        options_page: "old.html",
        omnibox: { keyword: "read" },
      }),
      extension("b", {
        action: { default_popup: "popup.html" },
        homepage_url: "https://b.example/",
      }),
    ],
  });
  expect(actions).toEqual([
    {
      browserExtensionId: "row-a",
      extensionId: "a",
      title: "Read",
      hasPopup: false,
      optionsPath: "options.html",
      keyword: "read",
      commands: [],
      looks,
    },
    {
      browserExtensionId: "row-b",
      extensionId: "b",
      title: "Name of b",
      hasPopup: true,
      homepageUrl: "https://b.example/",
      commands: [],
      looks,
    },
  ]);
});

test("extensions end with the last window that shows their space", async () => {
  const { openWindow, copies } = serve();
  const [first, second] = [await openWindow(), await openWindow()];
  const extensions = [extension("a")];
  for (const { tovane } of [first, second]) {
    await tovane.browser.syncExtensions({ ...home, extensions });
  }
  const elsewhere = { profileId: "work", partition: "persist:work", extensions: [] };
  await first.tovane.browser.syncExtensions(elsewhere);
  await first.tovane.browser.deactivatePartition(home);
  expect(steps).not.toContain("-a");

  await second.tovane.browser.syncExtensions(elsewhere);
  await vi.waitFor(() => expect(copies()).toEqual([]));
  expect(steps.at(-1)).toBe("-a");
});

test("extensions go on while pages of their space do, and their secrets until the user leaves", async () => {
  const { shell, openWindow } = serve();
  const opened = await openWindow();
  const { tovane } = opened;
  shell.getAccountsRegistry().attachUserToWindow(opened.id, "anna");
  const extensions = [extension("a")];
  await tovane.browser.syncExtensions({ ...home, extensions });
  const pages = pagesOf(opened, "home");
  await pages.open("tab");
  const elsewhere = { profileId: "work", partition: "persist:work", extensions: [] };
  await tovane.browser.syncExtensions(elsewhere);
  await settle();
  expect(steps).toEqual(["+a all-sites"]);
  await pages.run("lifecycle.destroy", "tab");
  await vi.waitFor(() => expect(steps).toEqual(["+a all-sites", "-a"]));

  const forgotten = vi.spyOn(shell.browser, "forgetExtensionSession");
  await tovane.accounts.attachUserToWindow(null);
  await settle();
  expect(forgotten.mock.calls).toEqual([[partition]]);
});

test("a window that closes while its extensions start leaves their copies", async () => {
  const { openWindow, copies } = serve();
  const { window, tovane } = await openWindow();
  const starting = tovane.browser.syncExtensions({ ...home, extensions: [extension("a")] });
  window.destroy();
  await starting.catch(() => {});
  await vi.waitFor(() => expect(steps.at(-1)).toBe("-a"));
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(copies()).toEqual(["row-a"]);
});

test("a window that closes leaves the copies for the next start, and an account takes them along", async () => {
  const { shell, openWindow, copies } = serve();
  const { window, tovane } = await openWindow();
  await tovane.browser.syncExtensions({ ...home, extensions: [extension("a")] });
  window.destroy();
  await vi.waitFor(() => expect(steps.at(-1)).toBe("-a"));
  expect(copies()).toEqual(["row-a"]);

  const next = await openWindow();
  const sync = (bundleDir: string | null) =>
    next.tovane.browser.syncExtensions({ ...home, extensions: [{ ...extension("a"), bundleDir }] });
  const copy = join(shell.appData.partition.extensionRuntimeRoot(partition), "row-a");
  writeFileSync(join(copy, "kept"), "");
  steps = [];
  await sync(null);
  await sync(extension("a").bundleDir);
  await sync(null);
  expect(steps).toEqual(["+a all-sites", "a all-sites"]);
  expect(existsSync(join(copy, "kept"))).toBe(true);
  // By now the space has none any more.
  await next.tovane.browser.syncExtensions({ ...home, extensions: [] });
  expect(copies()).toEqual([]);
  await shell.extensions.removePartition(partition);
  expect(existsSync(join(shell.host.app.getPath("userData"), "partitions/persist_home"))).toBe(
    false,
  );
});

test("calls that only the client can answer reach the window in which the user was last", async () => {
  const { host, shell, openWindow } = serve();
  const [first, second] = [await openWindow(), await openWindow()];
  const extensions = [extension("a")];
  for (const { tovane, id } of [first, second]) {
    await tovane.browser.syncExtensions({ ...home, extensions });
    tovane.browser.onExtensionipcClientRequest(({ requestId, appId, type, payload }) => {
      if (type === "history.search") return;
      const error = type === "bookmarks.remove" ? "Not yours" : undefined;
      const result = [id === first.id ? "first" : "second", appId, payload];
      void tovane.browser.resolveExtensionipcClientRequest({ requestId, result, error });
    });
  }
  const ask = (type: string, payload: unknown = {}) =>
    shell.extensionRequests.forward({
      partition,
      extensionId: "a",
      type,
      payload,
      isCalled: false,
    });
  expect(await ask("bookmarks.search", "x")).toEqual(["second", "row-a", "x"]);
  const pages = pagesOf(first, "home");
  await pages.open("tab");
  first.window.show();
  expect(await ask("bookmarks.search", "y")).toEqual(["first", "row-a", "y"]);
  await expect(ask("bookmarks.remove")).rejects.toThrow("Not yours");

  const elsewhere = pagesOf(second, "home");
  await elsewhere.open("other");
  await pages.show("tab");
  await elsewhere.show("other");
  const activeTabId = () => extensionHooks(shell).activeTabId(partition);
  expect(activeTabId()).toBe("tab");
  second.window.show();
  expect(activeTabId()).toBe("other");
  const tabIds = ["tab", "other"].map(chromeTabIdFor);
  expect(await ask("tabs.update", { tabId: tabIds[1], active: true })).toEqual([
    "second",
    "row-a",
    { tabId: "other", active: true },
  ]);
  expect(await ask("tabs.remove", { tabIds })).toBeUndefined();
  await pagesOf(second, "work").open("hidden");
  const resting = { browserTabId: "resting", title: "Of last time", url: "https://one.example/" };
  second.tovane.browser.setRestingTabs({ partition, tabs: [resting] });
  expect(extensionHooks(shell).restingTabs(partition)).toEqual([resting]);
  expect(await ask("tabs.update", { tabId: chromeTabIdFor("resting") })).toEqual([
    "second",
    "row-a",
    { tabId: "resting" },
  ]);
  // The window shows another space, and its extensions are yet to follow.
  second.tovane.browser.setRestingTabs({ partition: "persist:work", tabs: [resting] });
  expect(extensionHooks(shell).restingTabs(partition)).toEqual([]);
  const hidden = ask("tabs.update", { tabId: chromeTabIdFor("hidden") });
  await expect(hidden).rejects.toThrow("Unknown Chrome tab ID");

  const unanswered = ask("history.search");
  const failed = expect(unanswered).rejects.toThrow("timed out: history.search");
  await Promise.resolve();
  host.clock.advance(15_000);
  await failed;
});

test("what an extension writes on its button reaches each window that shows it", async () => {
  const { shell, openWindow } = serve();
  const [first, second] = [await openWindow(), await openWindow()];
  const heard = vi.fn();
  for (const { tovane } of [first, second]) tovane.browser.onExtensionLooksChanged(heard);
  expect(
    await first.tovane.browser.syncExtensions({ ...home, extensions: [extension("a")] }),
  ).toMatchObject([{ looks }]);
  extensionHooks(shell).onActionChanged(partition, "a");
  expect(heard.mock.calls).toEqual([[{ browserExtensionId: "row-a", looks }]]);
});

test("a page beside a tab is what its extension has set last, and stays with the tab", async () => {
  const { shell, host, openWindow } = serve();
  const [first, second] = [await openWindow({ currentSpaceId: "home" }), await openWindow()];
  second.shellWindow.currentSpaceId = "home";
  const extensions = [extension("a", { side_panel: { default_path: "panel.html" } })];
  const sync = (wanted: ExtensionSyncEntry[]) =>
    first.tovane.browser.syncExtensions({ ...home, extensions: wanted });
  await sync(extensions);
  const pages = pagesOf(first, "home");
  await pages.open("tab");
  await pages.show("tab");
  const call = (method: string, payload: unknown = {}) =>
    shell.extensionRequests.forward({
      partition,
      extensionId: "a",
      type: `sidePanel.${method}`,
      payload,
      isCalled: false,
    });
  host.sessions
    .fromPartition(partition)
    .handleScheme("chrome-extension", () => new Response("<p>Panel</p>"));
  const viewIn = ({ shellWindow }: typeof first) => shellWindow.browserSidePanel.views.get("tab");
  const urlIn = async (window: typeof first) => {
    await settle();
    return viewIn(window)?.page.getURL();
  };

  expect(await call("getOptions")).toEqual({ path: "panel.html", enabled: true });
  await call("open");
  expect(await urlIn(first)).toBe("chrome-extension://a/panel.html");
  const view = viewIn(first);
  await call("setOptions", { path: "/notes.html" });
  expect(await urlIn(first)).toBe("chrome-extension://a/notes.html");
  first.shellWindow._suspendChildViews("reload");
  const listed = [{ browserTabId: "tab", appId: "row-a", title: "Name of a" }];
  expect(await first.tovane.browser.sidePanel.list()).toEqual(listed);

  await first.tovane.browser.moveTabToWindow({ tabId: "tab", targetWindowId: second.id });
  expect(viewIn(first)).toBeUndefined();
  expect(viewIn(second)).toBe(view);

  const tabId = chromeTabIdFor("tab");
  await call("setOptions", { tabId, enabled: false });
  expect(viewIn(second)).toBeUndefined();
  await expect(call("open", { tabId })).rejects.toThrow("no side panel");
  await call("setOptions", { tabId, enabled: true });
  await call("open", { tabId });
  expect(await urlIn(second)).toBe("chrome-extension://a/panel.html");
  await sync([]);
  expect(viewIn(second)).toBeUndefined();
});

test("extensions hear once of what all windows of their space tell", async () => {
  const { shell, openWindow } = serve();
  const windows = [await openWindow(), await openWindow()];
  const extensions = [extension("a")];
  for (const { tovane } of windows) await tovane.browser.syncExtensions({ ...home, extensions });
  const broadcast = vi.spyOn(shell.browser.engine.extensions, "broadcastChromeEvent");
  const event = { name: "sessions.onChanged", values: [] };
  for (const { tovane } of windows) {
    await tovane.browser.fireChromeEventAll({ partition, events: [event] });
  }
  expect(broadcast).toHaveBeenCalledExactlyOnceWith(partition, event);
});

test("what is typed in a window is for the extensions of its own space", async () => {
  const { openWindow } = serve();
  const opened = await openWindow();
  const { browser } = opened.tovane;
  const other = await openWindow();
  const work = { profileId: "work", partition: "persist:work" };
  await other.tovane.browser.syncExtensions({ ...work, extensions: [extension("a")] });
  await browser.syncExtensions({ ...home, extensions: [extension("a")] });
  const pages = pagesOf(opened, "home");
  await pages.open("tab");
  await pages.show("tab");
  steps = [];
  const extensionId = "a";
  browser.fireExtensionCommand({ extensionId, command: "keep", browserTabId: "tab" });
  browser.fireExtensionCommand({ extensionId, command: "_execute_action", browserTabId: "tab" });
  await vi.waitFor(() => expect(steps).toEqual(["a keep in tab", "a pressed"]));

  steps = [];
  await browser.omnibox.start({ extensionId });
  const proposed = await browser.omnibox.change({ extensionId, text: "x" });
  expect(proposed).toEqual([{ content: "x", description: "x" }]);
  browser.omnibox.enter({ extensionId, text: "x", disposition: "currentTab" });
  expect(steps).toEqual(["a started", "a got x in persist:home"]);
});

test("the menu of a page has what extensions add to it", async () => {
  const { host, openWindow } = serve();
  const opened = await openWindow();
  await opened.tovane.browser.syncExtensions({ ...home, extensions: [extension("a")] });
  const pages = pagesOf(opened, "home");
  await pages.open("tab");
  host.fire(pages.viewOf("tab").page, "context-menu", { linkURL: "", mediaType: "none" } as never);
  const [menu] = argumentsOf(host, "popup").at(-1) as [{ items: MenuItem[] }];
  expect(menu.items.map(({ label }) => label)).toContain("a in tab");
});

test("a password manager needs a hint where both its program and its extension are", async () => {
  const { shell, openWindow } = serve({ platform: "darwin" });
  const { extensions, browser } = (await openWindow()).tovane;
  const probe = () => extensions.probeOnePasswordNudge();
  expect(await probe()).toEqual({ shouldNudge: false, reason: "no-desktop-app" });
  const userFolder = shell.host.app.getPath("home");
  mkdirSync(join(userFolder, "Applications/1Password.app"), { recursive: true });
  expect(await probe()).toEqual({ shouldNudge: false, reason: "no-extension" });
  const known = extension("aeblfdkhhhdcdjpifhhbdiojplfjncoa");
  await browser.syncExtensions({ ...home, extensions: [known] });
  expect(await probe()).toEqual({ shouldNudge: true });
});
