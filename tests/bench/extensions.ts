/*
 * Runs the desktop program without extensions and then with a set of packages that it makes and
 * signs itself, and sets one against the other as ratios. Starts without extensions are timed
 * first, because the extensions stay in the profile from then on. Messages, page loads and the
 * unpacking of a large package follow in the running program. At the end the store is made to
 * fail, and the program starts again with what it has on disk. The packages are taken out of the
 * store folder whatever happens.
 */
import { generateKeyPairSync, randomBytes } from "node:crypto";
import { mkdirSync, readdirSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { ask } from "#platform/service/test-requests.ts";
import { extensionIdOf, packExtension } from "#platform/service/web-store/pack-extension.ts";
import type { DesktopBrowserStore } from "#shared/runtime/browser/pages/desktop-browser-store.ts";
import { DesktopProgram } from "../helpers/desktop-program.ts";
import { emptyThread, messageBox, send } from "../helpers/page/thread-pane.ts";
import { webPage } from "../helpers/page/web-pages.ts";
import type { ServiceProcess } from "../helpers/service-process.ts";
import type { Figure } from "./bench.ts";

const idleExtensions = 20;
/**
 * So many files of 100,000 bytes make the 50 MB that the figure speaks of.
 */
const largeFiles = 500;
const largeFileBytes = 100_000;
/** In each of so many rounds. */
const messages = 50;
/**
 * Has to be even, as does the number of messages: half of it is used as an index into the sorted
 * values, here 12 of 0 to 23.
 */
const rounds = 24;
/** The best of several counts: other programs can only make one slower. */
const loads = 12;
const starts = 2;

/** What extensions cost pages that they leave alone, the shell, and the next start. */
export async function measureExtensions({ url, data }: ServiceProcess): Promise<Figure[]> {
  const site = `http://one.localhost:${new URL(url).port}`;
  const store = join(data, "web-store");
  const program = new DesktopProgram(url, data);
  // Ids are noted as the packages are written, so that a failure halfway still lets the last block
  // delete those that exist.
  const added: string[] = [];
  try {
    await program.storeAccount();
    let page = await program.start();
    await emptyThread(page).waitFor();
    const startWithout = await timeStarts(program);
    // The timing ends with the program shut down, so the earlier page is gone and a new one is
    // needed.
    page = await program.start();
    await messageBox(page).waitFor();

    mkdirSync(store, { recursive: true });
    for (let index = 0; index < idleExtensions; index++) {
      added.push(offer(store, `Idle ${index}`, idleFiles));
    }
    added.push(offer(store, "Asking", askingFiles(`${site}/dark`)));
    await send(page, "[mock:extensions]");
    await page.getByText("The browser has extensions now.").waitFor();
    // The samples of the store act on every page.
    await page.evaluate(() =>
      window.__TOVANE_RUNTIME__?.db.update("browser_extensions", { enabled: 0 }, "name IN (?, ?)", [
        "Reader",
        "Shelf",
      ]),
    );
    const messageToCall = await compareMessages(page, `${site}/dark`);
    const loadTimes = await timeLoads(page, `${site}/form`);

    // Random bytes hardly compress, so the package stays as large as its files.
    const files = Array.from({ length: largeFiles }, (_, index) => [
      `file-${index}`,
      randomBytes(largeFileBytes),
    ]);
    const largeId = offer(store, "Large", Object.fromEntries(files));
    added.push(largeId);
    const usual = await meanWait(page, () => new Promise((resolve) => setTimeout(resolve, 3000)));
    // The promise of the installation is handed back and awaited, so calls to the shell go on
    // until it has settled.
    const whileUnpacking = await meanWait(page, () =>
      page.evaluate(
        (extensionId) => window.tovane?.browser?.installChromeExtension?.({ extensionId }),
        largeId,
      ),
    );

    // Set before the program quits, so the starts that follow get errors for package requests and
    // depend on what is on disk.
    const failure = { method: "GET", path: "/service/update2/crx", status: 500, times: 1000 };
    await ask(url, "POST /dev/faults", failure);
    await program.quit();
    const before = foldersOf(program.userData);
    const startWith = await timeStarts(program);
    page = await program.start();
    await messageBox(page).waitFor();
    // They run, though the store has answered nothing.
    await timeMessages(await open(page, `${site}/dark?again`));
    // Each entry holds a path and its change time. A folder that was made anew under its old name
    // therefore differs from the list before, and counts.
    const after = foldersOf(program.userData);
    return [
      {
        name: `Time of a page with ${idleExtensions} idle extensions to that without`,
        value: loadTimes.with / loadTimes.without,
        limit: 1.1,
      },
      {
        name: "Time of a message to an extension's worker to that of a call to the shell",
        value: messageToCall,
        limit: 3,
      },
      {
        name: "Wait for the shell while 50 MB are unpacked to the usual one",
        value: whileUnpacking / usual,
        limit: 2,
      },
      {
        name: "Extensions that the next start has fetched or copied",
        value: after.filter((folder) => !before.includes(folder)).length,
        limit: 0,
      },
      {
        name: "Time of a start with extensions to that without",
        value: startWith / startWithout,
        limit: 1.1,
      },
    ];
  } finally {
    for (const id of added) rmSync(join(store, `${id}.crx`), { force: true });
    await program.remove();
  }
}

type Files = Record<string, string | Uint8Array>;

/**
 * Makes a key for each package, and the id comes from that key, so two offers never replace one
 * another, even under the same name. The manifest is taken out of the files and spread over the
 * defaults, so its own fields win.
 */
function offer(store: string, name: string, { manifest = "{}", ...files }: Files): string {
  const { privateKey } = generateKeyPairSync("rsa", { modulusLength: 2048 });
  const all = { manifest_version: 3, name, version: "1", ...JSON.parse(String(manifest)) };
  const packed = Object.entries({ ...files, "manifest.json": JSON.stringify(all) }).map(
    ([path, content]) => [path, Buffer.from(content)] as const,
  );
  const id = extensionIdOf(privateKey);
  writeFileSync(join(store, `${id}.crx`), packExtension(Object.fromEntries(packed), privateKey));
  return id;
}

/**
 * The patterns cover addresses under .example, which the measured pages do not have, so the script
 * that changes the title stays out of them.
 */
const idleFiles: Files = {
  manifest: JSON.stringify({
    permissions: ["storage", "tabs"],
    host_permissions: ["https://*.example/*"],
    background: { service_worker: "worker.js" },
    content_scripts: [{ matches: ["https://*.example/*"], js: ["page.js"] }],
  }),
  "worker.js": "chrome.runtime.onMessage.addListener(() => {});",
  "page.js": "document.title = 'Changed';",
};

const askingFiles = (address: string): Files => ({
  manifest: JSON.stringify({
    background: { service_worker: "worker.js" },
    content_scripts: [{ matches: [`${address.replace(/:\d+/, "")}*`], js: ["page.js"] }],
  }),
  "worker.js":
    "chrome.runtime.onMessage.addListener((message, sender, answer) => answer(message));",
  "page.js": `addEventListener("measure", async () => {
    const times = [];
    for (let count = 0; count < ${messages}; count++) {
      const from = performance.now();
      await chrome.runtime.sendMessage(count);
      times.push(performance.now() - from);
    }
    document.documentElement.dataset.time = times.sort((a, b) => a - b)[${messages / 2}];
  });
  document.documentElement.dataset.listens = "";`,
});

async function open(page: Page, url: string): Promise<Page> {
  await page.evaluate((url) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url }), url);
  return webPage(page, url);
}

/** In turn, since other programs slow both. The workers of all extensions begin during the first rounds. */
async function compareMessages(page: Page, url: string): Promise<number> {
  const asking = await open(page, url);
  const ratios: number[] = [];
  for (let round = 0; round < rounds; round++) {
    // Both times of a ratio are taken right after each other, so a slow spell weighs on both. The
    // median of the ratios then leaves out rounds in which workers were still starting.
    ratios.push((await timeMessages(asking)) / (await timeCalls(page)));
  }
  return ratios.sort((a, b) => a - b)[rounds / 2] as number;
}

async function timeMessages(asking: Page): Promise<number> {
  // Content scripts share the document with the page but not its variables, so the signals travel
  // as attributes and an event. An event sent before the script listens would be lost.
  await asking.locator("html[data-listens]").waitFor({ state: "attached" });
  await asking.evaluate(() => {
    // The result of the round before would otherwise satisfy the wait below at once.
    delete document.documentElement.dataset.time;
    dispatchEvent(new Event("measure"));
  });
  const measured = asking.locator("html[data-time]");
  await measured.waitFor({ state: "attached" });
  return Number(await measured.getAttribute("data-time"));
}

/** The shell has next to nothing to do for them. */
function timeCalls(page: Page): Promise<number> {
  return page.evaluate(async (messages) => {
    const times: number[] = [];
    for (let count = 0; count < messages; count++) {
      const from = performance.now();
      await window.tovane?.browser?.sidePanel?.list();
      times.push(performance.now() - from);
    }
    return times.sort((a, b) => a - b)[messages / 2] as number;
  }, messages);
}

/** Incognito pages have no extensions. In turn, since other programs slow both. */
async function timeLoads(page: Page, url: string): Promise<{ with: number; without: number }> {
  // Functions are sent into the page as source and may call this helper, which the page does not
  // have. It is passed as a string so that it needs no helper itself.
  await page.evaluate("globalThis.__name = (value) => value");
  return page.evaluate(
    async ([url, loads]) => {
      const browser = window.__TOVANE_RUNTIME__?.browser as DesktopBrowserStore;
      const open = async (incognito: boolean) => {
        const view = browser.ensureBrowserTab(String(await browser.openUrl({ url, incognito })));
        await view.open();
        return view;
      };
      const [plain, extended] = [await open(true), await open(false)];
      const script = "performance.getEntriesByType('navigation')[0]?.loadEventStart";
      const load = async (view: typeof plain, address: string) => {
        // Returns when the new document has replaced the old one, so the polling below cannot read
        // the load time of the page before.
        await view.run("navigation.navigate", { url: address, waitUntil: "commit" });
        // The load time is 0 until the load event begins, and a script that fails counts as 0 too.
        // Looking every 50 ms does not blur the result, since the browser notes the time itself.
        for (let time = 0; ; await new Promise((resolve) => setTimeout(resolve, 50))) {
          time = Number(await view.run("page.runScript", { script }).catch(() => 0));
          if (time) return time;
        }
      };
      const best = { with: Number.POSITIVE_INFINITY, without: Number.POSITIVE_INFINITY };
      for (let count = 0; count < loads; count++) {
        // The query changes with each round, and both views load the same address within a round.
        best.without = Math.min(best.without, await load(plain, `${url}?${count}`));
        best.with = Math.min(best.with, await load(extended, `${url}?${count}`));
      }
      return best;
    },
    [url, loads] as const,
  );
}

/** Of calls that come all the time, however late the answers to the ones before them. */
async function meanWait(page: Page, work: () => Promise<unknown>): Promise<number> {
  await page.evaluate(() => {
    const waits: Promise<number>[] = [];
    const timer = setInterval(() => {
      // Calls start every 5 ms without waiting for answers, so a standstill is felt by every call
      // that falls into it. If the shell stops for 1,000 ms, some 200 calls wait from 1,000 ms
      // down to 5, about 500 on average. Calls made one after another would show it as a single
      // long wait.
      const from = performance.now();
      const call = window.tovane?.browser?.sidePanel?.list();
      waits.push(Promise.resolve(call).then(() => performance.now() - from));
    }, 5);
    // The timer outlives this call into the page, so the function that stops it is left on the
    // window for the last call to find.
    Object.assign(window, {
      async endCalls() {
        clearInterval(timer);
        // Calls that are still open when the work ends are waited for and counted, or the longest
        // waits would be missing.
        const all = await Promise.all(waits);
        return all.reduce((sum, wait) => sum + wait, 0) / all.length;
      },
    });
  });
  await work();
  return page.evaluate(() => (window as unknown as { endCalls(): Promise<number> }).endCalls());
}

/** Until the client has painted first. Ends the program before and after. */
async function timeStarts(program: DesktopProgram): Promise<number> {
  const times: number[] = [];
  for (let start = 0; start < starts; start++) {
    await program.quit();
    const from = Date.now();
    const page = await program.start();
    // Which of the two shows depends on the thread that the program comes back to. Taking the
    // first avoids an error when both are there.
    await emptyThread(page).or(messageBox(page)).first().waitFor();
    // The paint's own time is read afterwards, so the wait above adds nothing. Without a paint the
    // result is not a number, rather than a start that looks quick.
    const paintedAt = await page.evaluate(() => {
      const paint = performance.getEntriesByName("first-contentful-paint")[0];
      return performance.timeOrigin + (paint?.startTime ?? Number.NaN);
    });
    times.push(paintedAt - from);
  }
  await program.quit();
  return Math.min(...times);
}

/** Packages and their copies, each with the moment in which it was made. */
function foldersOf(userData: string): string[] {
  // Reading a folder that does not exist throws, so both places must have been made by the time
  // this is called, and each partition needs its runtime folder.
  const below = (folder: string) => readdirSync(folder).map((name) => join(folder, name));
  const bundles = below(join(userData, "global/extension-bundles")).flatMap(below);
  const copies = below(join(userData, "partitions")).flatMap((partition) =>
    below(join(partition, "extension-runtime")),
  );
  return [...bundles, ...copies].map((folder) => `${folder} ${statSync(folder).ctimeMs}`);
}
