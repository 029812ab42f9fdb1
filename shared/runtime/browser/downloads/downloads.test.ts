import { autorun } from "mobx";
import { expect, onTestFinished, test, vi } from "vitest";
import { until } from "#platform/sync-engine/testing.ts";
import { startConversation } from "../../../../tests/helpers/thread-device.ts";
import type {
  DownloadNews,
  DownloadsBridge,
  DriveUpload,
  TabDownload,
} from "../../../types/browser-downloads.ts";
import type { ToastMessage } from "../../ground/toasts/toast-store.ts";
import { replaceMembers } from "../../testing.ts";
import { BrowserDownloadsStore } from "./downloads-store.ts";

type Listener = (news: DownloadNews) => void;

const newDownload = {
  browserTabId: "tab",
  incognito: false,
  filename: "report.pdf",
  url: "https://a.example/report.pdf",
  totalBytes: 100,
  receivedBytes: 0,
  state: "in_progress",
  tempPath: null,
  isOwn: true,
} satisfies Partial<DownloadNews>;

/** A window of the desktop program in which web pages save files. */
async function startWindow({ openDevice }: Awaited<ReturnType<typeof startConversation>>) {
  const { runtime } = await openDevice();
  const listeners: Record<string, Listener> = {};
  const listen = (name: string) => (listener: Listener) => {
    listeners[name] = listener;
    return () => {};
  };
  /** What the shell knows of this run of the program. */
  const known: TabDownload[] = [];
  /** Where the end of an earlier run has put files. */
  const places: Record<string, string> = {};
  const uploads: DriveUpload[] = [];
  let refusal = "";
  const bridge: Partial<DownloadsBridge> = {
    listDownloads: async () => known,
    takeDownloadPlaces: async ({ ids }) =>
      Object.fromEntries(Object.entries(places).filter(([id]) => ids.includes(id))),
    saveDownloadToDevice: async ({ filename }) => ({ saved: true, savedPath: `/home/${filename}` }),
    saveDownloadToDrive: async (upload) => {
      uploads.push(upload);
      if (refusal) return { ok: false, message: refusal };
      return { ok: true, containerId: "files", path: upload.path };
    },
    onDownloadStarted: listen("started"),
    onDownloadProgress: listen("progress"),
    onDownloadDone: listen("done"),
  };
  const toasts: ToastMessage[] = [];
  runtime.toast.setRenderer({ present: (toast) => void toasts.push(toast), dismiss() {} });
  replaceMembers(runtime.computer, { deviceComputerId: crypto.randomUUID() });
  const store = new BrowserDownloadsStore(runtime, bridge as DownloadsBridge);
  store.init();
  const stop = autorun(() => store.downloads);
  onTestFinished(() => {
    stop();
    store.close();
  });
  await until(() => store.isReady);

  /** Answers how the page goes on to tell of it. */
  const begin = (fields: Partial<DownloadNews> = {}) => {
    const spaceId = String(runtime.space.currentSpaceId);
    const download = { ...newDownload, downloadId: crypto.randomUUID(), spaceId, ...fields };
    const tell = (name: string, change: Partial<DownloadNews>) =>
      listeners[name]?.({ ...Object.assign(download, change) });
    tell("started", {});
    return {
      id: download.downloadId,
      receive: (receivedBytes: number) => tell("progress", { receivedBytes }),
      end: (state: DownloadNews["state"]) =>
        tell("done", { state, tempPath: state === "completed" ? "/temp/report.pdf" : null }),
    };
  };
  const refuse = (message: string) => {
    refusal = message;
  };
  return { begin, bridge, known, places, refuse, runtime, store, toasts, uploads };
}

test("a file that a page has saved is offered, and all devices know where it went", async () => {
  const conversation = await startConversation();
  const here = await startWindow(conversation);
  const there = await startWindow(conversation);
  const file = here.begin();
  await until(() => here.store.downloads.length === 1);
  file.receive(40);
  expect(here.store.downloads[0]).toMatchObject({ state: "in_progress", receivedBytes: 40 });
  file.end("completed");
  await until(() => there.store.hasCompleted);
  expect(here.store.hasActivityForTab("tab", 0)).toBe(true);
  expect(here.store.downloads[0]?.canOpen).toBe(true);

  expect(here.toasts).toMatchObject([
    { title: "report.pdf", description: "Download complete", duration: 8000 },
  ]);
  here.toasts[0]?.actions?.[0]?.onClick?.();
  await until(() => there.store.downloads[0]?.savedToComputer === true);
  const [saved, elsewhere] = [here.store.downloads[0], there.store.downloads[0]];
  expect(saved).toMatchObject({ computerFilePath: "/home/report.pdf", isLocalComputer: true });
  expect(elsewhere).toMatchObject({ isLocalComputer: false, canOpen: false });
  expect(here.store.hasActivityForTab("tab", 0)).toBe(false);

  here.store.setSearchQuery("REPORT");
  expect(here.store.flatItems).toMatchObject([
    { kind: "header", label: "Today" },
    { kind: "download", first: true, last: true, key: file.id },
  ]);
  here.begin();
  await until(() => there.store.downloads.length === 2);
  await here.store.clearCompleted();
  await until(() => there.store.downloads.length === 1);
  expect(there.store.downloads[0]?.state).toBe("in_progress");
});

test("a tab clears what it has saved itself, and has what still runs after this page has loaded anew", async () => {
  const { begin, store } = await startWindow(await startConversation());
  const saved = [{}, { browserTabId: "other" }, { incognito: true }].map((fields) => begin(fields));
  const running = begin();
  for (const file of saved) file.end("completed");
  await until(() => store.downloads.length === 3);
  const idsOf = (tab: string, since = 0) => store.downloadsForTab(tab, since).map(({ id }) => id);
  expect(idsOf("tab", Date.now() + 1000)).toHaveLength(3);
  await store.clearForTab("tab", 0);
  await until(() => idsOf("tab").length === 1);
  expect([idsOf("tab"), idsOf("other")]).toEqual([[running.id], [saved[1]?.id]]);
});

test("a file that the space refuses can be saved there later", async () => {
  const { begin, refuse, store, toasts, uploads } = await startWindow(await startConversation());
  const file = begin();
  await until(() => store.downloads.length === 1);
  const save = () => store.handleSaveToDrive(file.id, { containerId: null, parentPath: "a/b" });
  expect(await save()).toBe(false);
  file.end("completed");
  refuse("Could not save to space (503)");
  expect(await save()).toBe(false);
  refuse("");
  expect(await save()).toBe(true);
  expect(uploads.at(-1)).toMatchObject({ tempPath: "/temp/report.pdf", path: "a/b/report.pdf" });
  await until(() => store.downloads[0]?.savedToSpace === true);
  expect(toasts.map(({ message }) => message)).toEqual([
    "Download is not ready to save",
    "report.pdf",
    "Could not save to space (503)",
    "Saved to space",
  ]);
});

test("an incognito page leaves no row, and its files can be saved all the same", async () => {
  const { begin, runtime, store, toasts } = await startWindow(await startConversation());
  const file = begin({ incognito: true });
  file.end("completed");
  expect(store.downloadsForTab("tab", 0)).toMatchObject([{ id: file.id, state: "completed" }]);
  expect(await store.handleSaveToDevice(file.id)).toBe(true);
  expect(store.hasActivityForTab("tab", 0)).toBe(false);
  expect(toasts.at(-1)?.message).toBe("Saved to this computer");
  expect([store.downloads, await runtime.db.getAll("SELECT * FROM browser_downloads")]).toEqual([
    [],
    [],
  ]);
});

test("what the end of the program has cut off is interrupted, what still runs is not, and the rest is found", async () => {
  const { known, places, runtime, store } = await startWindow(await startConversation());
  const names = ["lost.zip", "running.zip", "whole.zip", "noted.zip"];
  const rows = names.map((filename, position) => ({
    id: crypto.randomUUID(),
    space_id: runtime.space.currentSpaceId,
    user_id: runtime.session.user?.id ?? "",
    filename,
    url: "https://a.example/",
    state: filename === "noted.zip" ? "completed" : "in_progress",
    started_at: names.length - position,
  }));
  const [lost, running, whole, noted] = rows.map(({ id }) => id) as [
    string,
    string,
    string,
    string,
  ];
  known.push({ ...newDownload, downloadId: running, spaceId: "home" });
  Object.assign(places, { [whole]: "/home/whole.zip", [noted]: "/home/noted.zip" });
  for (const row of rows) await runtime.db.insert("browser_downloads", row);
  const found = { state: "completed", canOpen: true };
  await vi.waitFor(() =>
    expect(store.downloads).toMatchObject([
      { id: lost, state: "interrupted" },
      { id: running, state: "in_progress" },
      { ...found, computerFilePath: "/home/whole.zip" },
      { ...found, computerFilePath: "/home/noted.zip" },
    ]),
  );
});

test("a file that one window has found is not cut off for the next", async () => {
  const { bridge, runtime, store } = await startWindow(await startConversation());
  store.close();
  const [whole, last] = [crypto.randomUUID(), crypto.randomUUID()];
  for (const id of [whole, last]) {
    await runtime.db.insert("browser_downloads", {
      id,
      space_id: runtime.space.currentSpaceId,
      user_id: runtime.session.user?.id ?? "",
      filename: "whole.zip",
      url: "https://a.example/",
      state: "in_progress",
      started_at: id === whole ? 2 : 1,
    });
  }
  const answers: ((places: Record<string, string>) => void)[] = [];
  const takeDownloadPlaces = () => new Promise((resolve) => answers.push(resolve));
  for (const _ of ["one", "next"]) {
    const window = new BrowserDownloadsStore(runtime, { ...bridge, takeDownloadPlaces } as never);
    window.init();
    onTestFinished(() => window.close());
  }
  await until(() => answers.length === 2);
  const states = async () =>
    (await runtime.db.getAll("SELECT state FROM browser_downloads ORDER BY started_at DESC")).map(
      ({ state }) => state,
    );
  answers[0]?.({ [whole]: "/home/whole.zip" });
  await vi.waitFor(async () => expect(await states()).toEqual(["completed", "interrupted"]));
  await runtime.db.update("browser_downloads", { state: "in_progress" }, "id = ?", [last]);
  answers[1]?.({});
  await vi.waitFor(async () => expect((await states())[1]).toBe("interrupted"));
  expect(await states()).toEqual(["completed", "interrupted"]);
});
