import { expect, test, vi } from "vitest";
import { WEB_ORIGIN } from "../../../../build-settings/public-addresses.ts";
import type { SqlRow } from "../../../../sync/engine.ts";
import { fileConfig, startPanes } from "../testing.ts";

/** Every query of this page finds the given rows. */
function withRows(rows: SqlRow[] = []) {
  const page = startPanes(undefined, {
    db: { getAll: async () => rows as never, watchRows: () => () => {} },
  });
  Object.assign(page.runtime, { canBrowse: false });
  Object.assign(page.runtime.computerSettings, { whenRead: async () => {} });
  const handedOn = vi.spyOn(page.runtime.utils, "openUrl");
  const told = vi.spyOn(page.runtime.toast, "error");
  return { ...page, navigation: page.panes.navigation, handedOn, told };
}

test("a file takes the place of the last one, unless somebody has written there", () => {
  const { navigation, titles } = withRows();
  navigation.openResource({ config: fileConfig("a") });
  const { content } = navigation.openResource({ config: { ...fileConfig("b"), text: "saved" } });
  expect(titles()).toEqual(["b"]);
  content.setText("edited");
  content.discardChanges();
  navigation.openResource({ config: fileConfig("c") });
  navigation.openResource({ config: { type: "vault" } });
  expect(titles()).toEqual(["b", "c", "Vault"]);
  navigation.openResource({ config: fileConfig("d") });
  expect(titles()).toEqual(["b", "d", "Vault"]);
});

test("what plays goes on while a text is open, until something else plays", () => {
  const { navigation, titles } = withRows();
  navigation.openResource({ config: fileConfig("talk.mp3") }).content.hasPlayed = true;
  navigation.openResource({ config: fileConfig("a") });
  expect(titles()).toEqual(["talk.mp3", "a"]);
  navigation.openResource({ config: fileConfig("talk.mp3") });
  navigation.openResource({ config: fileConfig("film.mp4") });
  expect(titles()).toEqual(["talk.mp3", "film.mp4"]);
});

test("a web page leaves the program while nobody is signed in, who would see its tab", async () => {
  const { navigation, runtime, handedOn, titles } = withRows();
  Object.assign(runtime, { canBrowse: true, session: { canAccessApp: false } });
  await navigation.smartOpenUrl("https://a.example/terms");
  expect(handedOn).toHaveBeenCalledWith("https://a.example/terms");
  expect(titles()).toEqual([]);
});

test("an app stays when its logs and files open out of it", () => {
  const { navigation, titles } = withRows();
  const app = { appId: "x", appName: "Ideas" };
  const log = { type: "app-logs", ...app, logSourceId: "l", follow: true } as const;
  navigation.openResource({ config: { type: "app", spaceId: "a", ...app } });
  navigation.openResource({ config: log });
  navigation.openResource({ config: { ...fileConfig("a"), containerId: "x" } });
  navigation.openResource({ config: fileConfig("b") });
  expect(titles()).toEqual(["Ideas", "Ideas · Logs", "b"]);
});

test("a tab that opens in the background shows nothing, and follows an active preview", () => {
  const { navigation, panes, runtime, tabs } = withRows();
  runtime.settings.open();
  navigation.openResource({ config: fileConfig("a"), activate: false });
  tabs.openBrowserTab({}, undefined, false);
  navigation.openResource({ config: fileConfig("b"), activate: false });
  expect(tabs.activeTab?.title).toBe("b");
  expect([panes.work.visible, panes.activePaneId, panes.appSurfaceOpen]).toEqual([
    false,
    "chat",
    true,
  ]);
});

test("a tab that an agent opens leaves the user at the form of an account", () => {
  const { navigation, panes, runtime, titles } = withRows();
  const shown = () => [panes.appSurfaceOpen, ...titles()];
  const credentials = { connector: {} as object | null };
  runtime.connections.connectors = { credentials, attempts: { endAll() {} } } as never;
  runtime.customize.open();
  navigation.openResource({ config: { type: "vault" } });
  expect(shown()).toEqual([true, "Vault"]);
  credentials.connector = null;
  navigation.openResource({ config: { type: "skills" } });
  expect(shown()).toEqual([false, "Vault", "Skills"]);
});

test.each<[string, SqlRow[], object]>([
  [
    "file/c/docs/a.md#L2-L3",
    [{ space_id: "a" }],
    { title: "a.md", lineTarget: { startLine: 2, endLine: 3 } },
  ],
  ["message/m", [{ thread_id: "t" }], { threadId: "t", scrollToMessageId: "m" }],
  ["app/x?view=build", [], { config: { appId: "x", spaceId: "a", viewMode: "manage" } }],
  ["secret/s", [], { type: "vault", target: { secretId: "s" } }],
  [
    "skill/k",
    [{ space_id: "a", container_drive_item_id: "c", file_path: "SKILL.md" }],
    { config: { containerId: "c", filePath: "SKILL.md" } },
  ],
])("the link %s opens its tab", async (path, rows, tab) => {
  const { navigation, panes } = withRows(rows);
  await navigation.smartOpenUrl(`tovane://${path}`);
  expect(panes.activePane.activeTab).toMatchObject(tab);
});

test("what a page of others opens in the program takes no letters before a press", async () => {
  const { navigation, panes } = withRows();
  const waits = async (url: string, isByPage?: boolean) => {
    panes.chat.waitsForPress = false;
    await navigation.smartOpenUrl(url, { isByPage }).catch(() => {});
    return panes.chat.waitsForPress;
  };
  expect(await waits("tovane://terminal/x", true)).toBe(true);
  expect(await waits("tovane://terminal/x")).toBe(false);
  expect(await waits("https://a.example/", true)).toBe(false);
});

test("a link to an app that may be gone leaves the preview in its place", async () => {
  const { navigation, tabs, titles } = withRows();
  navigation.openResource({ config: fileConfig("a") });
  await navigation.smartOpenUrl("tovane://app/gone");
  tabs.closeTab(tabs.activeTabId ?? "", { isGone: true });
  expect([titles(), tabs.activeTab?.title]).toEqual([["a"], "a"]);
  navigation.openResource({ config: fileConfig("b") });
  expect(titles()).toEqual(["b"]);
});

test("a link shows the side of an open app that it names", async () => {
  const { navigation, panes } = withRows([{ id: "x" }]);
  const shown: unknown[] = [];
  for (const link of ["tovane://app/x", "tovane://app/x?view=build", "tovane://app/x"]) {
    await navigation.smartOpenUrl(link);
    shown.push(panes.activePane.activeTab?.config);
  }
  expect(shown).toMatchObject([
    { viewMode: "preview" },
    { viewMode: "manage" },
    { viewMode: "preview" },
  ]);
});

test("a screen is connected anew when its session is opened again, and not by a change of tabs", () => {
  const { panes } = startPanes();
  const config = { type: "desktop", computerId: "c", computerLabel: "C", sessionId: "s" } as const;
  const tab = panes.navigation.openResource({ config });
  const reset = vi.spyOn(tab, "resetForOpen");
  panes.activateTabById(tab.id);
  expect(reset).not.toHaveBeenCalled();
  panes.navigation.openResource({ config: { ...config, url: "wss://screen.test" } });
  expect(reset).toHaveBeenCalledOnce();
});

test("a link without a line leaves the place in a file that is open", async () => {
  const { navigation, panes } = withRows([{ space_id: "a" }]);
  await navigation.smartOpenUrl("tovane://file/c/docs/a.md#L2");
  await navigation.smartOpenUrl("tovane://file/c/docs/a.md");
  expect(panes.activePane.activeTab).toMatchObject({ title: "a.md", lineTarget: { requestId: 1 } });
});

test.each([
  ["tovane://file/c/a.md", "File not found"],
  ["tovane://message/m", "This message was not found."],
  ["tovane://customize/nowhere", "Unknown Customize section: nowhere"],
  ["tovane://tab/file/x", "This is no longer open."],
  ["tovane://terminal/x", "This is no longer open."],
  ["tovane://thread", "This link doesn't lead anywhere."],
  ["tovane-dev://settings", "This link doesn't lead anywhere."],
  [`${WEB_ORIGIN}/ref/thread`, "This link doesn't lead anywhere."],
  [" Java\nScript:alert(1)", "Links of this kind can't be opened."],
  ["file:///etc/passwd", "Links of this kind can't be opened."],
])("%j opens nothing, and says why", async (url, reason) => {
  const { handedOn, navigation, tabs, told } = withRows();
  await expect(navigation.smartOpenUrl(url)).rejects.toThrow(reason);
  expect([told.mock.calls, handedOn.mock.calls, tabs.tabCount]).toEqual([[[reason]], [], 0]);
});

test("a device that works as a computer leaves what belongs to a user closed", async () => {
  const { navigation, runtime } = withRows();
  Object.assign(runtime.session, { isLoggedInAsComputer: true });
  for (const [url, reason] of [
    ["tovane://settings", "Sign in to open this link."],
    ["tovane://terminal/x", "This is no longer open."],
  ] as const) {
    await expect(navigation.smartOpenUrl(url)).rejects.toThrow(reason);
  }
  expect(runtime.settings.isOpen).toBe(false);
});

test("the system gets an address within the click, and an in-app link only when it is asked for", () => {
  const { handedOn, navigation, runtime } = withRows();
  void navigation.smartOpenUrl("example.org");
  void navigation.smartOpenUrl("mailto:a@b.test");
  void navigation.smartOpenUrl("tovane://settings", { useSystemBrowser: true });
  void navigation.smartOpenUrl("file:///x", { useSystemBrowser: true });
  expect(handedOn.mock.calls.flat()).toEqual([
    "https://example.org",
    "mailto:a@b.test",
    "tovane://settings",
  ]);
  expect(runtime.settings.isOpen).toBe(false);
});
