/*
 * Measures three costs of tabs in the background of a desktop program: views drawn by a check that
 * changes nothing, processor time of busy pages and memory after a check. Each part opens its own
 * tabs, and the first two close theirs, so that they do not weigh on the next. The tab lifecycle
 * is driven by hand through tick, whose settings stay in force until a later call replaces them.
 * The busy pages run again in a plain browser for comparison, after those in the program are
 * closed.
 */
import { once } from "node:events";
import { mkdtempSync, readFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { Page } from "playwright-core";
import { findBrowser, startBrowser } from "#shared/device/chromium/browser-process.ts";
import { tabLifecycleConfig } from "#shared/runtime/workspace/tabs/lifecycle/lifecycle-config.ts";
import { DesktopProgram } from "../helpers/desktop-program.ts";
import { emptyThread } from "../helpers/page/thread-pane.ts";
import type { ServiceProcess } from "../helpers/service-process.ts";
import type { Figure } from "./bench.ts";
import { plainSwitches } from "./desktop-host.ts";
import { countRenders, rendersOf, waitForLateViews } from "./meters/render-count.ts";

const sites = 40;
const busyPages = 20;
/** So long Chromium lets them do as they like, and some more. */
const settleMs = 15_000;
const busyMs = 10_000;
const idleTabs = 50;
const atOnce = 10;

/** Else a check that comes while pages are opened unloads those that are to be measured. */
const keepAll = { ...tabLifecycleConfig, warmPoolSize: 100, memoryPressureKB: Infinity };

/** What web pages cost that nobody has looked at for a while. */
export async function measureRestingPages({ url, data }: ServiceProcess): Promise<Figure[]> {
  const program = new DesktopProgram(url, data);
  const server = createServer((_, response) => {
    response.writeHead(200, { "Content-Type": "text/html" }).end(busyPage);
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  const { port: busyPort } = server.address() as AddressInfo;
  // A host name for each place makes the pages different sites, which Chromium can keep in
  // separate processes.
  const busyUrl = (place: number) => `http://busy${place}.localhost:${busyPort}/`;
  try {
    await program.storeAccount();
    const first = await program.start();
    await first.addInitScript(countRenders);
    // An init script only takes effect on the next load, hence the reload. The call may fail
    // because its page goes away under it.
    await first.evaluate(() => location.reload()).catch(() => {});
    const [page] = (await program.windows(1)) as [Page];
    await emptyThread(page).waitFor();
    // Set after the reload, which would have dropped it. Functions sent to the page may call this
    // helper.
    await page.evaluate("globalThis.__name = (value) => value");
    const port = new URL(url).port;
    const siteAt = (place: number) => `http://site${place + 1}.localhost:${port}`;

    await page.waitForFunction(() => window.__TOVANE_RUNTIME__?.tabs.lifecycle);
    await tick(page, keepAll);
    const idle = await openPages(page, idleTabs, () => `${siteAt(0)}/dark`);
    // This check may still change something about the new tabs, so the one that is measured comes
    // after it.
    await tick(page);
    await waitForLateViews(page);
    const drawn = await rendersOf(page, () => tick(page));
    await closePages(page, idle);

    const busy = await openPages(page, busyPages, busyUrl);
    await wait(settleMs);
    const taken = await processorTime(await processesOf(page, busy));
    await closePages(page, busy);
    const takenPlainly = await plainProcessorTime(busyUrl);

    await tick(page, keepAll);
    const open = await openPages(page, sites, (place) => `${siteAt(place)}/long`);
    // Read while the pages are still loaded, because the wait for process ids would not end for a
    // page without one.
    const pids = await processesOf(page, open);
    const full = await memoryOf(page, pids);
    // Brings back the usual limits that keepAll had raised, and with 0 ms no tab is spared for
    // having been visible lately.
    await tick(page, { ...tabLifecycleConfig, recentlyVisibleMs: 0 });
    await page.waitForTimeout(3000);
    return [
      {
        name: `Memory of ${sites} sites' pages after a check, to that before`,
        value: (await memoryOf(page, pids)) / full,
        limit: 0.6,
      },
      {
        name: `Processors of ${busyPages} busy pages out of sight, to plain Chromium's`,
        value: taken / takenPlainly,
        limit: 1.25,
      },
      {
        name: `Views drawn by a check of ${idleTabs} tabs that changes nothing`,
        value: drawn,
        limit: 0,
      },
    ];
  } finally {
    server.close();
    await program.remove();
  }
}

/**
 * Works for 50 ms and is due again at once, so a page that is not slowed down keeps about one
 * processor busy.
 */
const busyPage = `<!doctype html><title>Busy</title><script>
  setInterval(() => {
    for (const end = performance.now() + 50; performance.now() < end; );
  }, 0);
</script>`;

function tick(page: Page, config = {}): Promise<void> {
  return page.evaluate(async (config) => {
    const lifecycle = window.__TOVANE_RUNTIME__?.tabs.lifecycle;
    if (!lifecycle) throw new Error("Nobody looks after the tabs");
    // Lays the given settings over the active ones, so a call without any repeats the check under
    // the same rules.
    lifecycle.setConfig({ ...lifecycle.activeConfig, ...config });
    await lifecycle.tick();
  }, config);
}

/** A few at a time, so that none waits for long. */
async function openPages(
  page: Page,
  count: number,
  urlOf: (place: number) => string,
): Promise<string[]> {
  const urls = Array.from({ length: count }, (_, place) => urlOf(place));
  const ids: string[] = [];
  // 50 tabs are opened in five groups of 10, and a group has to be loaded before the next begins.
  for (let from = 0; from < count; from += atOnce) {
    const opened = urls.slice(from, from + atOnce).map(async (url) => {
      const id = await page.evaluate(
        (url) =>
          window.__TOVANE_RUNTIME__?.browser.openUrl({ url, openIntent: { activate: false } }),
        url,
      );
      // The address is checked too, since a new tab can have a finished document before it gets to
      // its own.
      const isThere = `location.href === ${JSON.stringify(url)} && document.readyState === "complete"`;
      // A script that fails counts as "not yet", as the tab may not be able to run one so early.
      const ask = () => runInPage(page, id ?? "", isThere).catch(() => false);
      while (!(await ask())) await page.waitForTimeout(100);
      return id ?? "";
    });
    ids.push(...(await Promise.all(opened)));
  }
  return ids;
}

function runInPage(page: Page, id: string, script: string): Promise<unknown> {
  return page.evaluate(([id, script]) => window.__TOVANE_RUNTIME__?.browser.executeJS(id, script), [
    id,
    script,
  ] as const);
}

async function closePages(page: Page, ids: string[]) {
  for (const id of ids)
    await page.evaluate((id) => window.__TOVANE_RUNTIME__?.browser.closeBrowserTab(id), id);
}

async function processesOf(page: Page, ids: string[]): Promise<number[]> {
  const pids = await page.evaluate(async (ids) => {
    const read = () => Promise.all(ids.map((id) => window.tovane?.tabSignals?.sample(id)));
    // The first question begins the search for them.
    for (;;) {
      // A page whose process is not known yet counts as 0, and the question is repeated until
      // there is no 0 left.
      const found = (await read()).map((signals) => signals?.pid ?? 0);
      if (!found.includes(0)) return found;
      await new Promise((resolve) => setTimeout(resolve, 200));
    }
  }, ids);
  // Pages can share a process, which would otherwise be read and added up more than once.
  return [...new Set(pids)];
}

/** In kilobytes, of those that are still there. */
async function memoryOf(page: Page, pids: number[]): Promise<number> {
  const sample = await page.evaluate(() => window.tovane?.memory?.sample());
  // A process that has ended is missing from the sample and adds nothing, which is how an unloaded
  // page lowers the sum.
  const own = (sample?.appMetrics ?? []).filter(({ pid }) => pids.includes(pid));
  return own.reduce((sum, { memory }) => sum + memory.workingSetSize, 0);
}

/** Of the system. */
const ticksPerSecond = 100;

/** How many processors these pages keep busy. */
async function processorTime(pids: number[]): Promise<number> {
  const read = () =>
    pids.reduce((sum, pid) => {
      // The process name stands in brackets and may contain spaces, so the split starts behind it.
      // Index 0 is then the third field of the line, and 11 and 12 are the time spent in user and
      // in kernel mode, in ticks. Reading fails if the process has ended.
      const fields = readFileSync(`/proc/${pid}/stat`, "utf8").split(") ")[1]?.split(" ") ?? [];
      return sum + Number(fields[11]) + Number(fields[12]);
    }, 0);
  const before = read();
  await wait(busyMs);
  // 5,000 ticks within the 10 seconds are 50 seconds of work, or 5 processors.
  return (read() - before) / ticksPerSecond / (busyMs / 1000);
}

/** Of the same pages in a browser without the program, behind its first tab. */
async function plainProcessorTime(urlOf: (place: number) => string): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), "bench-plain-"));
  const switches = [...plainSwitches, "--remote-debugging-pipe"];
  const { devTools, process: browser } = await startBrowser(findBrowser(), folder, switches, {});
  for (let place = 0; place < busyPages; place++)
    await devTools.browser.send("Target.createTarget", { url: urlOf(place), background: true });
  // The same pause as for the pages in the program, so that both are measured equally long after
  // opening.
  await wait(settleMs);
  const { processInfo } = await devTools.browser.send("SystemInfo.getProcessInfo");
  // Only the processes that run pages count, to match what was measured in the program.
  const renderers = processInfo.filter(({ type }) => type === "renderer");
  const taken = await processorTime(renderers.map(({ id }) => id));
  browser.kill();
  // The browser may write to its folder until it has ended, so the folder is removed only then.
  await once(browser, "exit");
  await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  return taken;
}
