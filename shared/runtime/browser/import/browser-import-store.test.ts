import { runInAction } from "mobx";
import { expect, onTestFinished, test, vi } from "vitest";
import type { BrowserImportRequest, BrowserImportRun } from "../../../types/browser-import.ts";
import { type Membership, membersOf } from "../../session/members/space-members.ts";
import { replaceMembers } from "../../testing.ts";
import { BookmarkTree } from "../bookmarks/bookmark-tree.ts";
import { startBrowser } from "../testing.ts";
import { importPanelProps } from "./import-panel-props.ts";

const browsers = [
  { id: "a", displayName: "Browser A", profiles: ["Home", "Work"], engine: "chromium" },
  { id: "b", displayName: "Browser B", profiles: ["Only"], engine: "firefox" },
];

const one = { imported: 1, skipped: 0 };
const none = { imported: 0, skipped: 0 };

/** A service whose answers the test gives, each to the oldest request that waits. */
async function startImport() {
  const started = startBrowser();
  const { runtime } = started;
  const requests: { route: string; json: BrowserImportRequest; signal?: AbortSignal }[] = [];
  const waiting: ((answer: Response) => void)[] = [];
  const post = (
    route: string,
    { json }: { json: BrowserImportRequest },
    { signal }: RequestInit = {},
  ) => {
    requests.push({ route: route.split("/").at(-1) ?? "", json, signal: signal ?? undefined });
    return new Promise<Response>((resolve) => waiting.push(resolve));
  };
  replaceMembers(runtime.api, { rpc: { post } });
  replaceMembers(runtime.computer, { deviceComputerId: "device" });
  replaceMembers(runtime.bookmarks, { readTree: async () => new BookmarkTree([]) });
  const answer = async (body: object, status = 200) => {
    await vi.waitFor(() => expect(waiting).not.toHaveLength(0));
    waiting.shift()?.(Response.json(body, { status }));
    await new Promise((resolve) => setTimeout(resolve));
  };
  const { browserImport } = runtime;
  browserImport.init();
  onTestFinished(() => browserImport.close());
  browserImport.open();
  await answer({ browsers });
  const toasts = () => runtime.toast.messages.map(({ message }) => message);
  return { ...started, answer, browserImport, requests, toasts };
}

const ofPage = { cookies: [], tabs: [] };

/** Up to the answer of the service. */
async function beginImport(started: Awaited<ReturnType<typeof startImport>>, scan = {}) {
  const { answer, browserImport } = started;
  browserImport.selectBrowser("a");
  void browserImport.scan();
  await answer({ counts: { bookmarks: one }, ...ofPage, ...scan });
  await vi.waitFor(() => expect(browserImport.canImport).toBe(true));
  void browserImport.runImport();
  return (run: Partial<BrowserImportRun>) => answer({ counts: {}, ...ofPage, ...run });
}

test("a slow scan is no preview of what was chosen meanwhile", async () => {
  const { answer, browserImport, requests } = await startImport();
  browserImport.selectBrowser("a");
  void browserImport.scan();
  await vi.waitFor(() => expect(requests.at(-1)?.signal?.aborted).toBe(false));
  browserImport.selectProfile("Work");
  expect(requests.at(-1)?.signal?.aborted).toBe(true);
  await answer({ counts: { bookmarks: { imported: 70, skipped: 0 } }, ...ofPage });
  expect(browserImport).toMatchObject({ phase: "idle", preview: null, canImport: false });

  void browserImport.scan();
  browserImport.toggleDataType("cookies");
  void browserImport.scan();
  await answer({ counts: { cookies: { imported: 9, skipped: 0 } }, ...ofPage });
  expect(browserImport.phase).toBe("detecting");
  const history = { historyUrls: one, historyVisits: { imported: 4, skipped: 0 } };
  await answer({ counts: history, ...ofPage });
  expect(browserImport.canImport).toBe(true);
  const { previewCounts } = importPanelProps(browserImport);
  expect(previewCounts).toMatchObject({ history: 5, passwords: 0 });
  // Nobody has looked for them.
  expect(previewCounts).not.toHaveProperty("cookies");
  expect(requests.at(-1)?.json).toMatchObject({ browser: "a", profile: "Work" });
  expect(requests.at(-1)?.json.include).not.toContain("cookies");
});

test("an import goes on without its dialog, which shows it again", async () => {
  const started = await startImport();
  const { browserImport, toasts } = started;
  const end = await beginImport(started);
  browserImport.dismiss();
  browserImport.open();
  expect(importPanelProps(browserImport)).toMatchObject({
    phase: "importing",
    selectedBrowserName: "Browser A",
  });
  browserImport.selectBrowser("b");
  browserImport.dismiss();
  const bookmarks = { ...one, error: "Some are encrypted." };
  await end({ counts: { bookmarks, historyUrls: { ...none, error: "It is broken." } } });
  expect(toasts()).toEqual([
    "1 item imported from Browser A",
    "Not imported from Browser A: History",
    "Some are encrypted.",
  ]);
  expect(browserImport.phase).toBe("idle");
});

test("cookies go into the profile of the space, tabs open behind the current one, and only once", async () => {
  const started = await startImport();
  const { browserImport, panes, tabs } = started;
  panes.navigation.openResource({ config: { type: "vault" } });
  const jars: string[] = [];
  const importCookies = async (partition: string) => {
    jars.push(partition);
    throw new Error("No room");
  };
  const scanCookies = async () => ({ imported: 0, skipped: 1 });
  vi.stubGlobal("window", { tovane: { browserImport: { importCookies, scanCookies } } });
  onTestFinished(() => void vi.unstubAllGlobals());
  const run = {
    counts: { bookmarks: one, cookies: one, tabs: one },
    cookies: [{ name: "visitor", url: "https://a.test/" }],
    tabs: [{ url: "https://a.test/", title: "A" }],
  };
  for (const tabCount of [1, 0]) {
    const end = await beginImport(started, run);
    expect(browserImport.preview?.counts).toMatchObject({
      cookies: { imported: 0, skipped: 1 },
      tabs: { imported: tabCount, skipped: 1 - tabCount },
    });
    await end(run);
    expect(importPanelProps(browserImport).importResults).toMatchObject([
      { type: "bookmarks", imported: 1, failed: false },
      { type: "history", imported: null },
      { type: "downloads" },
      { type: "tabs", imported: tabCount, failed: false },
      { type: "cookies", imported: 0, failed: true, reason: "No room" },
      { type: "passwords" },
    ]);
  }
  expect(jars[0]).toBe(await started.browser.profilePartitionForSpace("a"));
  expect(tabs.activeTab?.type).toBe("vault");
  expect([...tabs.dormantTabIds]).toEqual(tabs.tabsOfType("browser").map(({ id }) => id));
});

test("tells that others will read the passwords, unless one is alone in the space", async () => {
  const { browserImport, runtime } = await startImport();
  const sentenceFor = (count: number) => {
    const members = Array.from({ length: count }, (_, id) => ({ id: `${id}` }) as Membership);
    replaceMembers(membersOf(runtime), { members });
    return importPanelProps(browserImport).sharedWith;
  };
  replaceMembers(runtime.space, { currentSpace: { id: "a", name: "Loom" } });
  const sentence = "All members of Loom can use and read these.";
  expect([1, 2].map(sentenceFor)).toEqual([null, sentence]);
});

test("an import ends for a window with the user who began it", async () => {
  const started = await startImport();
  const { browserImport, runtime, tabs, toasts } = started;
  const end = await beginImport(started);
  runInAction(() => browserImport.close());
  await end({ tabs: [{ url: "https://a.test/" }] });
  expect(tabs.tabs).toHaveLength(0);
  expect(toasts()).toEqual([]);
  expect(runtime.browserImport.masterPassword).toBeNull();
});

test("tells why no browser is found, and asks again", async () => {
  const { answer, browserImport } = await startImport();
  browserImport.open();
  await answer({ error: "This device is offline." }, 503);
  expect(browserImport).toMatchObject({ phase: "error", error: "This device is offline." });
  void browserImport.detect();
  await answer({ browsers: [] });
  expect(browserImport.error).toBe("No browsers detected on this device");
  void browserImport.detect();
  await answer({ browsers });
  expect(browserImport).toMatchObject({ phase: "idle", error: null });
});

test("asks for what the passwords of a browser need", async () => {
  const { browserImport } = await startImport();
  browserImport.selectBrowser("b");
  browserImport.setMasterPassword("secret");
  expect(importPanelProps(browserImport)).toMatchObject({
    showMasterPw: true,
    selectedProfile: "Only",
  });
  browserImport.toggleDataType("passwords");
  expect(importPanelProps(browserImport).showMasterPw).toBe(false);
  browserImport.selectBrowser("a");
  expect(browserImport.masterPassword).toBeNull();
});
