// @vitest-environment happy-dom
import { observable, runInAction } from "mobx";
import { expect, onTestFinished, test, vi } from "vitest";
import type { OverlayBridge, OverlayEvent, PanelSpec } from "../../../types/overlay.ts";
import type { OpenFromOsEvent, ShellBridge } from "../../../types/shell-bridge.ts";
import type { TabsBridge } from "../../../types/tab-drag.ts";
import { Listeners } from "../../ground/stores/listeners.ts";
import { type FakeStores, fakeFactories, noSyncEngine } from "../../testing.ts";
import { MemoryAccounts } from "../bridge/memory-accounts.ts";
import { installMemoryBridge } from "../bridge/memory-bridge.ts";
import { DesktopAppRuntime } from "./desktop-app-runtime.ts";

/**
 * Builds a runtime on a shell that has accounts and the given families; a family `accounts` among
 * them replaces the default. The shell is installed first, so the constructor already finds it.
 */
function desktopRuntime(families: ShellBridge = {}, fakes: FakeStores = {}) {
  installMemoryBridge({ accounts: new MemoryAccounts(), ...families });
  const modules = {
    loadSyncEngine: noSyncEngine,
    importAnalyticsSdk: () => import("#platform/analytics/sdk.ts"),
  };
  const runtime = new DesktopAppRuntime(modules, fakeFactories(fakes));
  onTestFinished(() => {
    runtime.close();
    // The tests share one `localStorage`, so keys left behind would show up in the next.
    localStorage.clear();
  });
  return runtime;
}

test("a window stores under its own id, and sweeps what closed windows have left", async () => {
  // What two other windows have stored, under keys such as "tovane:local:w:open:k".
  for (const id of ["open", "closed"]) localStorage.setItem(`tovane:local:w:${id}:k`, id);
  // Only "open" is listed as living, so the entry of "closed" is swept. The window's own id is not
  // in the list, and its entry must stay all the same.
  const list = async () => [{ id: "open", title: "" }];
  const runtime = desktopRuntime({ window: { id: "own", list } });
  runtime.storage.set("k", "own");
  // `baseStorage` writes without a window's prefix. The key is plain "shared", and the sweep
  // leaves it alone.
  runtime.baseStorage.set("shared", "all");

  await runtime.init();
  const stored = ["own", "open", "closed"].map((id) =>
    localStorage.getItem(`tovane:local:w:${id}:k`),
  );
  expect(stored).toEqual(["own", "open", null]);
  expect(localStorage.getItem("shared")).toBe("all");
});

test("links from outside reach the intake, and the shell's menus hear of sign-in and language", async () => {
  const links = new Listeners<OpenFromOsEvent>();
  const menu = { setLoggedIn: vi.fn(), setContextMenuLabels: vi.fn() };
  const captureLaunchUrl = vi.fn();
  const session = observable({ isLoggedInAsUser: false });
  const locale = observable({ currentLocale: "en" as const });
  const fakes = { session, locale, urlIntake: { captureLaunchUrl } };
  await desktopRuntime({ menu, onOpenFromOS: links.add }, fakes).init();

  // Sent only after `init`, by which time the runtime has to be listening.
  links.send({ url: "tovane-local://settings/profile", isByPage: true });
  expect(captureLaunchUrl.mock.calls).toEqual([
    ["tovane-local://settings/profile", { isByPage: true }],
  ]);
  // Both changes lie in one action, so MobX runs the reactions only after the second.
  runInAction(() => {
    session.isLoggedInAsUser = true;
    Object.assign(locale, { currentLocale: "de" });
  });
  // False is sent at the start, not only after a change, so the shell begins with the right state.
  expect(menu.setLoggedIn.mock.calls).toEqual([[false], [true]]);
  // Once at the start for "en" and once for "de".
  expect(menu.setContextMenuLabels).toHaveBeenCalledTimes(2);
  // The locale here is a bare observable: it triggers the push but loads no German catalogue, so
  // the text stays English. What counts is that "%s" is still there for the shell to fill.
  expect(menu.setContextMenuLabels.mock.lastCall?.[0].searchGoogleFor).toBe(
    'Search Google for "%s"',
  );
});

test("the tab that a window was opened for waits for a space, and is acknowledged once it is open", async () => {
  // Goes with the first of two tabs. The second names no pane and has no id to acknowledge.
  const pending = { targetPaneId: "work", sourceSpaceId: "s", pendingAttachId: "p" };
  const tabs: Partial<TabsBridge> = {
    onDragHover: () => () => {},
    onDragLeave: () => () => {},
    onGenericDetached: () => () => {},
    onGenericAttached: () => () => {},
    onTearOffEnded: () => () => {},
    flushPendingAttached: vi.fn(async () => [
      { ...pending, tabs: [{ config: { type: "vault" as const } }] },
      { tabs: [{ config: { type: "skills" as const } }], targetPaneId: null, sourceSpaceId: "s" },
    ]),
    ackPendingAttached: vi.fn(),
  };
  const runtime = desktopRuntime({ tabs: tabs as TabsBridge });
  await runtime.init();
  // No space is open yet, so the tabs are not even asked for.
  expect(tabs.flushPendingAttached).not.toHaveBeenCalled();

  runInAction(() => {
    // An open scope is what the runtime has been waiting for; it now fetches the tabs.
    runtime.panes.openScope = "tabs:user:u:s";
  });
  await vi.waitFor(() =>
    expect(tabs.ackPendingAttached).toHaveBeenCalledWith({ pendingAttachId: "p" }),
  );
  // The tab without a target lands in this pane too, which makes two. The first, "vault", stays in
  // front.
  const { work } = runtime.panes;
  await vi.waitFor(() => expect(work.tabs.tabs).toHaveLength(2));
  expect(work).toMatchObject({ visible: true, activeTab: { type: "vault" } });
});

// The last column counts calls of `closePanel`: one after an action, which leaves the panel
// standing, and none after "panel:close", when it is already gone.
test.each([
  [{ type: "panel:action", action: { type: "confirm" } }, true, 1],
  [{ type: "panel:action", action: { type: "secondary" } }, false, 1],
  [{ type: "panel:close", reason: "escape" }, false, 0],
])("a question that ends with %j answers %j", async (event, answer, closes) => {
  const events = new Listeners<OverlayEvent>();
  const opened: PanelSpec[] = [];
  const overlay: OverlayBridge = {
    // `void` drops the number that `push` returns, so the promise resolves to undefined.
    openPanel: async (spec) => void opened.push(spec),
    closePanel: vi.fn(async () => {}),
    updatePanel: vi.fn(),
    closeAll: vi.fn(),
    onEvent: events.add,
  };
  const asking = desktopRuntime({ overlay }).confirm({ title: "Sure?", description: "" });
  // The panel opens some time after the call, and its id is needed to address the events below.
  await vi.waitFor(() => expect(opened).toHaveLength(1));
  const [{ id: panelId, contentProps }] = opened as [PanelSpec];
  // The caller gave no label, so the default is used, and the focus starts on cancel.
  expect(contentProps).toMatchObject({ confirmLabel: "Confirm", autoFocus: "cancel" });

  // Neither of these two may settle the question: one is for another panel, the other is no
  // answer. If the first counted, the row that expects true would get false.
  events.send({ type: "panel:action", panelId: "other", action: { type: "cancel" } });
  events.send({ type: "panel:action", panelId, action: { type: "typed" } });
  events.send({ ...event, panelId } as OverlayEvent);
  expect(await asking).toBe(answer);
  expect(overlay.closePanel).toHaveBeenCalledTimes(closes);
});

// `saved` decides which message appears, and a reason is added after a colon where there is one. A
// rejected call reads like a failure that the shell has reported.
test.each([
  [async () => ({ saved: true }), "PDF saved"],
  [async () => ({ saved: false }), "Couldn't export PDF"],
  [async () => ({ saved: false, error: "disk full" }), "Couldn't export PDF: disk full"],
  [() => Promise.reject(new Error("gone")), "Couldn't export PDF: gone"],
])("an export tells how it went (%#)", async (htmlToPdf, text) => {
  // One spy takes both kinds of toast, so the check below also shows that there is exactly one in
  // all.
  const tell = vi.fn();
  const toast = { success: tell, error: tell };
  desktopRuntime({ export: { htmlToPdf } }, { toast }).exportHtmlToPdf("<p>Hi</p>", "hi.pdf");
  await vi.waitFor(() => expect(tell.mock.calls).toEqual([[text]]));
});

test("only the service gets the user's token with a picture's address", async () => {
  const asset = { read: vi.fn(), writeRemote: vi.fn(), delete: vi.fn() };
  // Without the family `asset` a read rejects; it does not answer null as the base class does.
  await expect(desktopRuntime().readCachedAsset("a")).rejects.toThrow("asset bridge");
  const runtime = desktopRuntime({ asset });
  vi.spyOn(runtime.auth, "getAuthHeaders").mockReturnValue({ Authorization: "Bearer t" });
  await runtime.cacheRemoteAsset("a", `${runtime.api.baseUrl}/logo.png`);
  await runtime.cacheRemoteAsset("b", "https://elsewhere.example/logo.png");
  // The third argument holds the headers. The token goes along to the service's own address, while
  // the other host gets none.
  expect(asset.writeRemote.mock.calls.map((call) => call[2].Authorization)).toEqual([
    "Bearer t",
    undefined,
  ]);

  // The shell would take the token to whoever listens at "::1".
  vi.spyOn(runtime.api, "baseUrl", "get").mockReturnValue("http://localhost:4680");
  // Only the first has the port of the service, and its host name is replaced by the IPv4 loopback
  // address. The second is another origin in spite of the same name, so it stays as it is.
  for (const port of [4680, 5173])
    await runtime.cacheRemoteAsset("c", `http://localhost:${port}/logo.png`);
  // Skips the two calls from above.
  expect(asset.writeRemote.mock.calls.slice(2).map((call) => call[1])).toEqual([
    "http://127.0.0.1:4680/logo.png",
    "http://localhost:5173/logo.png",
  ]);
});

test("addresses get what they lack before they leave the page", () => {
  const shell = { openExternal: vi.fn(async () => {}) };
  const runtime = desktopRuntime({ shell });
  // The first has no scheme and gets "https"; "mailto:" is one already, so the second goes out
  // unchanged.
  for (const url of ["example.com/a", "mailto:a@b.c"]) runtime.utils.openUrl(url);
  expect(shell.openExternal.mock.calls).toEqual([["https://example.com/a"], ["mailto:a@b.c"]]);
  const addresses = [1, 2].map(() => runtime.buildLocalMediaUrl("/tmp/é.png", "image/png"));
  // The pattern ends at "t=", since the value after it is not fixed.
  expect(addresses[0]).toMatch(
    /^https:\/\/media\.local\.invalid\/L3RtcC_DqS5wbmc\?mime=image%2Fpng&t=/,
  );
  // The same file gets a new address with each call, so two addresses can't be compared to tell
  // whether they mean one file.
  expect(addresses[1]).not.toBe(addresses[0]);
});
