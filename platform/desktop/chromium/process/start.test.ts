/*
 * Starts the whole Chromium host and checks what a user meets around a start: missing
 * requirements, a restart during a slow end, data after a kill, and windows that are late or have
 * crashed. The tests share one user-data folder. So those that open windows quit at the end and
 * wait for `onExit`, or the next would meet a folder still in use. They are skipped unless
 * `DESKTOP_TEST_WINDOW` is set.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { afterAll, expect, test, vi } from "vitest";
import { toPageUrl } from "#shared/url/scheme-url.ts";
import type { DesktopHost, HostOptions } from "../../contract.ts";
import type { DownloadFolder } from "../../download-folder.ts";
import { startChromiumHost } from "../../index.ts";
import { downloadsFolder } from "./folders.ts";
import { SingleInstance } from "./single-instance.ts";

const userData = mkdtempSync(join(tmpdir(), "restart-"));
// Chromium may still be writing while it ends.
afterAll(() => rm(userData, { recursive: true, force: true, maxRetries: 20 }));

const headless = !process.env.DESKTOP_TEST_WINDOW;
const options: HostOptions = {
  name: "Start",
  version: "1.0.0",
  isPackaged: true,
  appPath: "",
  resourcesPath: "",
  argv: [],
};

/** Set in a partition of which no page is open. */
const importedCookie = {
  url: toPageUrl("app://tovane/"),
  name: "imported",
  value: "cookie",
  expirationDate: Date.now() / 1000 + 9999,
};

/** The page in which the program keeps something; it must not depend on what surrounds it. */
async function openPage(host: DesktopHost, folder: string, partition = "persist:kept") {
  // The folder comes first, because the lock is a socket inside it.
  host.app.setUserDataPath(folder);
  const isFirst = await host.app.requestSingleInstanceLock({});
  await host.app.whenReady();
  host.sessions.fromPartition(partition).handleScheme("app", () => new Response("A page"));
  const page = { role: "shell" };
  const window = host.windows.create({ width: 800, height: 600, show: true, page });
  const view = host.windows.createView(window, { role: "guest", partition });
  await view.page.loadURL("app://tovane/");
  return { isFirst, page: view.page };
}

test("the folder for downloads can be the user's own", () => {
  // The slash after `$HOME` is the case in question: "/home/anna/" has to come out as
  // "/home/anna".
  writeFileSync(join(userData, "user-dirs.dirs"), 'XDG_DOWNLOAD_DIR="$HOME/"\n');
  // Others compare it with the folder of a file.
  expect(downloadsFolder("/home/anna", userData)).toBe("/home/anna");
});

test.for<[name: string, value: string, sentence: string]>([
  ["DISPLAY", "", "A display is missing"],
  ["DISPLAY", ":987", "No X server answers on the display :987"],
  ["CHROMIUM_PATH", "/nowhere", "Chromium is missing"],
])("a start with %s=%s says what is missing", async ([name, value, sentence]) => {
  vi.stubEnv(name, value);
  // The rows about the display need a host that wants one. The row about Chromium runs headless,
  // so that a missing display can't fail it first.
  const { app } = startChromiumHost({ ...options, headless: name !== "DISPLAY" });
  app.setUserDataPath(userData);
  // The whole message has to be one line that begins with the sentence and ends with a full stop.
  await expect(app.whenReady()).rejects.toThrow(new RegExp(`^${sentence}[^\n]*\\.$`));
  vi.unstubAllEnvs();
});

test("the program starts again while its last process waits for a silent disk", async () => {
  const onExit = vi.fn();
  const { app, savedFiles } = startChromiumHost({ ...options, onExit });
  const handOver = vi.spyOn(savedFiles as DownloadFolder, "handOver");
  // A promise that never settles plays the disk, so quitting can't finish by itself.
  handOver.mockReturnValue(new Promise(() => {}));
  app.setUserDataPath(userData);
  await app.requestSingleInstanceLock({});
  app.quit();
  await vi.waitFor(() => expect(handOver).toHaveBeenCalled());
  // Gives callbacks that are already due their turn; an exit that did not wait for the disk would
  // show by now.
  await setImmediate();
  expect(onExit).not.toHaveBeenCalled();
  const next = new SingleInstance(() => {});
  // The request does two things: its start tells the ending owner that somebody waits, and it
  // returns true only once the owner has let go of the socket.
  expect(await next.request(userData, { argv: [], data: null })).toBe(true);
  expect(onExit).toHaveBeenCalledWith(0);
  next.release();
});

// It starts Chromium twice more, which is too slow for every run.
test.skipIf(headless)(
  "after the program was killed the next start finds its pages' data",
  async () => {
    // `openPage` goes in as its own source text, so the child process takes the same steps as this
    // one. Both cookies have a lifetime, since one without it would end with the session.
    const program = `
    const { startChromiumHost } = await import(${JSON.stringify(new URL("../../index.ts", import.meta.url))});
    const host = startChromiumHost({ name: "Killed", argv: [], headless: ${headless} });
    const { page } = await (${openPage})(host, ${JSON.stringify(userData)});
    await page.executeJavaScript("document.cookie = 'kept=cookie; max-age=9999'");
    await page.executeJavaScript("localStorage.kept = 'storage'");
    const { cookies } = host.sessions.fromPartition("persist:site");
    await cookies.set(${JSON.stringify(importedCookie)});
    console.log("stored");
  `;
    const node = ["--import", "tsx", "--input-type=module", "-e", program];
    const killed = spawn(process.execPath, node, { stdio: ["ignore", "pipe", "inherit"] });
    // The child prints this after everything is set, so the kill can't come too early.
    expect(String((await once(killed.stdout, "data"))[0])).toBe("stored\n");
    killed.kill("SIGKILL");
    // The child has the folder in its command line too, within the text after `-e`. Once no
    // process names the folder, nothing of the killed program can still hold it.
    await vi.waitFor(() => expect(processesWith(userData)).toEqual([]), 10_000);

    const onExit = vi.fn();
    const host = startChromiumHost({ ...options, headless, onExit });
    const { isFirst, page } = await openPage(host, userData);
    // The killed program has left its socket behind, but nobody listens there, so it doesn't count
    // as an owner.
    expect(isFirst).toBe(true);
    expect(await page.executeJavaScript("[document.cookie, localStorage.kept]")).toEqual([
      "kept=cookie",
      "storage",
    ]);
    const site = await openPage(host, userData, "persist:site");
    expect(await site.page.executeJavaScript("document.cookie")).toBe("imported=cookie");
    // The empty `then` makes the script yield undefined in place of a `Cache` object.
    await site.page.executeJavaScript("caches.open('kept').then(() => {})");
    site.page.close();
    await host.sessions.fromPartition("persist:site").clearStorageData();
    const cleared = await openPage(host, userData, "persist:site");
    const left = "caches.keys().then((names) => [document.cookie, ...names])";
    // The one empty string is `document.cookie`. A cache that had stayed would give `["",
    // "kept"]`.
    expect(await cleared.page.executeJavaScript(left)).toEqual([""]);
    host.app.quit();
    await vi.waitFor(() => expect(onExit).toHaveBeenCalledWith(0), 10_000);
  },
  60_000,
);

test.skipIf(headless)("a window opens also when the program is busy while it appears", async () => {
  const onExit = vi.fn();
  const host = startChromiumHost({ ...options, onExit });
  host.app.setUserDataPath(userData);
  await host.app.whenReady();
  const window = host.windows.create({
    width: 800,
    height: 600,
    show: true,
    page: { role: "shell" },
  });
  await window.page.loadURL("data:text/html,The first");
  const second = host.windows.create({
    width: 800,
    height: 600,
    show: true,
    page: { role: "shell" },
  });
  // Chromium has been asked for it by then.
  await setImmediate();
  // Blocks this thread for two seconds: the cell holds the expected 0 and nobody wakes the wait,
  // so it runs into its timeout. What Chromium reports meanwhile is handled only afterwards.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 2000);
  await second.page.loadURL("data:text/html,The second");
  await vi.waitFor(() => expect(second.isFocused()).toBe(true), 10_000);
  host.app.quit();
  await vi.waitFor(() => expect(onExit).toHaveBeenCalledWith(0), 10_000);
});

test.skipIf(headless)("the keys return to a page whose window has crashed", async () => {
  const onExit = vi.fn();
  const host = startChromiumHost({ ...options, onExit });
  host.app.setUserDataPath(userData);
  await host.app.whenReady();
  const { page } = host.windows.create({
    width: 800,
    height: 600,
    show: true,
    page: { role: "shell" },
  });
  // Throws until the page has the focus, which makes `vi.waitFor` ask again.
  const hasKeys = async () =>
    expect(await page.executeJavaScript("document.hasFocus()")).toBe(true);
  await page.loadURL("data:text/html,Before");
  await vi.waitFor(hasKeys, 10_000);

  // Only renderers are killed; the browser process has to live on to show the page again.
  for (const { pid, type } of host.app.getMetrics()) {
    if (type === "renderer") process.kill(pid, "SIGKILL");
  }
  await vi.waitFor(() => expect(page.isCrashed()).toBe(true), 10_000);
  // A load that is rejected is tried again until one succeeds.
  await vi.waitFor(() => page.loadURL("data:text/html,After"), 10_000);
  await vi.waitFor(hasKeys, 10_000);
  host.app.quit();
  await vi.waitFor(() => expect(onExit).toHaveBeenCalledWith(0), 10_000);
});

/**
 * Gives the ids of processes whose command line contains the text. `/proc` also lists names that
 * are no process, hence the test for digits, and a process may end before it is read, which counts
 * as no match.
 */
function processesWith(text: string): string[] {
  return readdirSync("/proc").filter((name) => {
    try {
      return /^\d+$/.test(name) && readFileSync(`/proc/${name}/cmdline`, "utf8").includes(text);
    } catch {
      return false;
    }
  });
}
