import { setTimeout as wait } from "node:timers/promises";
import { chromium, type Locator, type Page } from "playwright-core";
import { findBrowser } from "#shared/device/chromium/browser-process.ts";
import { DesktopProgram } from "../helpers/desktop-program.ts";
import { panelsOf } from "../helpers/page/panels.ts";
import { tabNamed } from "../helpers/page/tab-strip.ts";
import { emptyThread } from "../helpers/page/thread-pane.ts";
import { webPage } from "../helpers/page/web-pages.ts";
import type { ServiceProcess } from "../helpers/service-process.ts";
import type { Figure } from "./bench.ts";

/** The best of several counts: other programs can only make one slower. */
const openings = 9;
const backgroundPages = 10;
/** Nobody opens the next one sooner. Chromium uses the time to start a process ahead, and the program to make a frame. */
const pauseMs = 500;

/** How soon a web page opens in a tab of the desktop program, and what others cost the one in view meanwhile. */
export async function measureWebPages({ url, data }: ServiceProcess): Promise<Figure[]> {
  const site = `http://one.localhost:${new URL(url).port}`;
  const program = new DesktopProgram(url, data);
  try {
    await program.storeAccount();
    const page = await program.start();
    await emptyThread(page).waitFor();
    await page.evaluate("globalThis.__name = (value) => value");
    await offerTabs(page);
    return [
      {
        name: "Time in which a web page opens to a plain tab's",
        value: await compareOpenings(page, `${site}/form`),
        // Over half of the time is the start of a process for the site, which Chromium has at hand for a plain tab alone.
        limit: 1.5,
      },
      {
        name: `Frames that a page loses while ${backgroundPages} others load`,
        value: await countLostFrames(page, site),
        limit: 10,
        unit: "%",
      },
      {
        name: "Changes beside its row and its mark while a file is on its way",
        value: await countChangesByDownload(page, `${site}/`),
        limit: 0,
      },
      {
        name: "Times that a running title is drawn in a frame",
        value: await countDrawnTitles(page, `${site}/dark`),
        limit: 1,
      },
    ];
  } finally {
    await program.remove();
  }
}

interface Tabs {
  /** Answers how long it took to load. */
  open(url: string, tabId: string, isShown: boolean): Promise<number>;
  run(tabId: string, operation: string, input?: object): Promise<unknown>;
}

type Client = Window & { tabs: Tabs };

/** What the client does for its tabs, without any. */
function offerTabs(page: Page) {
  return page.evaluate(() => {
    const { browser, window: own } = window.tovane ?? {};
    const loaded = new Map<string, () => void>();
    browser?.onLoadingChanged?.(({ tabId, loading }) => {
      if (!loading) loaded.get(tabId)?.();
    });
    const identityOf = (browserTabId: string) => {
      const ids = { browserTabId, sessionId: "bench", profileId: "bench" };
      return { ...ids, operationId: crypto.randomUUID(), navigationGeneration: 0 };
    };
    const run: Tabs["run"] = async (tabId, operation, input) =>
      browser?.engineInvoke?.(`browser.engine.${operation}`, { ...identityOf(tabId), input });
    const open: Tabs["open"] = async (url, tabId, isShown) => {
      const from = performance.now();
      const isLoaded = new Promise<void>((resolve) => loaded.set(tabId, resolve));
      const place = { partition: "incognito-bench", spaceId: "bench", browserWindowId: own?.id };
      const tab = { ...identityOf(tabId), ...place };
      await browser?.productInvoke?.("browser.product.tab.prepare", tab);
      await run(tabId, "lifecycle.create", { url });
      if (isShown) {
        const bounds = { x: 700, y: 80, width: 450, height: 600 };
        await browser?.setBounds?.({ tabId, bounds });
        await run(tabId, "lifecycle.show");
      }
      await isLoaded;
      return performance.now() - from;
    };
    Object.assign(window, { tabs: { open, run } satisfies Tabs });
  });
}

/**
 * To a tab of the same Chromium that the program runs in: the shell of other tests is far less than a browser. They take
 * turns, so that whatever else the machine does slows both.
 */
async function compareOpenings(page: Page, url: string): Promise<number> {
  const browser = await chromium.launch({ executablePath: findBrowser() });
  const context = await browser.newContext();
  const own: number[] = [];
  const plain: number[] = [];
  // A user has others open beside it, in either program.
  await openIn(page, "first", url, false);
  await (await context.newPage()).goto(url);
  for (let opening = 0; opening < openings + 2; opening++) {
    const tabId = `tab-${opening}`;
    own.push(await openIn(page, tabId, url, true));
    await page.evaluate((id) => {
      const { tabs } = window as unknown as Client;
      return tabs.run(id, "lifecycle.destroy");
    }, tabId);
    await wait(pauseMs);
    const from = performance.now();
    const tab = await context.newPage();
    await tab.goto(url);
    plain.push(performance.now() - from);
    await tab.close();
    await wait(pauseMs);
  }
  await browser.close();
  // The first ones start processes.
  return Math.min(...own.slice(2)) / Math.min(...plain.slice(2));
}

function openIn(page: Page, tabId: string, url: string, isShown: boolean): Promise<number> {
  return page.evaluate(
    ([tabId, url, isShown]) => {
      const { tabs } = window as unknown as Client;
      return tabs.open(url, tabId, isShown);
    },
    [tabId, url, isShown] as const,
  );
}

/** In per cent of those that it draws otherwise. */
async function countLostFrames(page: Page, site: string): Promise<number> {
  return page.evaluate(
    async ([site, count]) => {
      const { tabs } = window as unknown as Client;
      await tabs.open(`${site}/long`, "long", true);
      const script = `globalThis.frames = 0; (function draw() {
        scrollBy(0, 4); frames++; requestAnimationFrame(draw);
      })()`;
      await tabs.run("long", "page.runScript", { script });
      const countFrames = async () => {
        const answer = await tabs.run("long", "page.runScript", { script: "frames" });
        return (answer as { value: number }).value;
      };
      const rateDuring = async (work: () => Promise<unknown>) => {
        const [from, before] = [performance.now(), await countFrames()];
        await work();
        return ((await countFrames()) - before) / (performance.now() - from);
      };
      const usual = await rateDuring(() => new Promise((resolve) => setTimeout(resolve, 3000)));
      const busy = await rateDuring(() =>
        Promise.all(
          Array.from({ length: count }, (_, tab) =>
            tabs.open(`${site}/long`, `behind-${tab}`, false),
          ),
        ),
      );
      return Math.max(0, 100 * (1 - busy / usual));
    },
    [site, backgroundPages] as const,
  );
}

const titlesMs = 3000;

/** The page changes its title a hundred times a second. */
async function countDrawnTitles(page: Page, url: string): Promise<number> {
  await page.evaluate((url) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url }), url);
  await tabNamed(page, "One at night – One").waitFor();
  const site = await webPage(page, url);
  await site.evaluate(() => {
    let count = 0;
    setInterval(() => {
      document.title = `Title ${++count}`;
    }, 10);
  });
  const chip = page.getByRole("tab", { name: /^Title/ });
  await chip.waitFor();
  return chip.evaluate(async (tab, titlesMs) => {
    let [drawn, frames] = [0, 0];
    const observer = new MutationObserver(() => drawn++);
    observer.observe(tab, { subtree: true, childList: true, characterData: true });
    for (const end = performance.now() + titlesMs; performance.now() < end; frames++) {
      await new Promise(requestAnimationFrame);
    }
    if (drawn === 0) throw new Error("The tab has shown no other title");
    return drawn / frames;
  }, titlesMs);
}

const downloadMs = 4000;

async function countChangesByDownload(page: Page, url: string): Promise<number> {
  await page.evaluate((url) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url }), url);
  const site = await webPage(page, url);
  const download = (path: string) =>
    site.evaluate((path) => {
      location.href = path;
    }, path);
  await download("/files/small.txt");
  await page.getByRole("button", { name: "Downloads" }).click();
  const panels = await panelsOf(page);
  const other = panels.getByRole("listitem").filter({ hasText: "small.txt" });
  await other.getByRole("button", { name: "Save", exact: true }).waitFor();
  await download("/files/big.bin?mb=50&seconds=60");
  const row = panels.getByRole("listitem").filter({ hasText: "big.bin" });
  await row.waitFor();
  // What tells of the finished file has gone by then.
  await page.waitForTimeout(2 * downloadMs);
  const mark = "[data-browser-control=downloads]";
  const [own, ...others] = await Promise.all([
    countChanges(row),
    countChanges(other),
    countChanges(page.getByRole("region", { name: "Work area" }), mark),
  ]);
  if (own === 0) throw new Error("The row has shown no progress");
  return others.reduce((sum, count) => sum + count);
}

/** How often something in an element changes, but for what lies in the one that is left out. */
function countChanges(within: Locator, leftOut = "none"): Promise<number> {
  return within.evaluate(
    async (element, [leftOut, downloadMs]) => {
      let count = 0;
      const observer = new MutationObserver((changes) => {
        const targets = changes.map(({ target }) =>
          target instanceof Element ? target : target.parentElement,
        );
        count += targets.filter((target) => !target?.closest(leftOut)).length;
      });
      const all = { subtree: true, childList: true, characterData: true, attributes: true };
      observer.observe(element, all);
      await new Promise((resolve) => setTimeout(resolve, downloadMs));
      return count;
    },
    [leftOut, downloadMs] as const,
  );
}
