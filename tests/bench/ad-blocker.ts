/*
 * Measures two costs of the ad blocker in the desktop program: how much longer a page of many
 * pictures takes to load with it on, and how often the Shields panel is redrawn while requests are
 * refused. A small local server supplies both pages. The filter engine is built here, handed to
 * the running program, and stays in place for both measurements, so the load times come first and
 * the panel second.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { FiltersEngine } from "@ghostery/adblocker";
import type { Page } from "playwright-core";
import type { DesktopBrowserStore } from "#shared/runtime/browser/pages/desktop-browser-store.ts";
import { DesktopProgram } from "../helpers/desktop-program.ts";
import { panelsOf } from "../helpers/page/panels.ts";
import { emptyThread } from "../helpers/page/thread-pane.ts";
import type { ServiceProcess } from "../helpers/service-process.ts";
import type { Figure } from "./bench.ts";

const pictures = 400;
/** As many as the usual lists have together. */
const filters = 100_000;
/** The best of several counts: other programs can only make one slower. */
const rounds = 5;

/**
 * The page sends this many and the panel is watched until it shows the same number. At 4 ms each
 * they take at least 2 seconds, which spreads the counts over many frames.
 */
const refusals = 500;
/** From one to the next. */
const refusalMs = 4;

const smallPng =
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";

/** What a page with many small pictures costs more while each of its requests waits for the ad blocker's word. */
export async function measureAdBlocker({ url, data }: ServiceProcess): Promise<Figure[]> {
  const site = await servePictures();
  const program = new DesktopProgram(url, data);
  try {
    await program.storeAccount();
    const page = await program.start();
    await emptyThread(page).waitFor();
    // Functions given to evaluate reach the page as source text, without the helpers around them.
    // They may call __name on inner functions, so the page needs one that returns its value.
    await page.evaluate("globalThis.__name = (value) => value");
    const hosts = Array.from({ length: filters }, (_, index) => `||ads-${index}.example^`);
    // The client may bring the lists of the sample pages meanwhile, which name the last one too.
    const list = [...hosts, "||ads.localhost^"].join("\n");
    // The engine's bytes travel into the page as base64 text and are turned back into bytes there,
    // one character code for each.
    const rules = Buffer.from(FiltersEngine.parse(list).serialize()).toString("base64");
    const times = await page.evaluate(
      async ([rules, address, rounds]) => {
        const { tovane, __TOVANE_RUNTIME__: runtime } = window;
        const bytes = Uint8Array.from(atob(rules), (sign) => sign.charCodeAt(0));
        await tovane?.browser?.adblockUpdateEngine?.(bytes);
        const browser = runtime?.browser as DesktopBrowserStore;
        const id = await browser.openUrl({ url: address });
        const view = browser.ensureBrowserTab(String(id));
        await view.open();
        const readTime = async () => {
          const script = "performance.getEntriesByType('navigation')[0]?.loadEventEnd";
          // A failed call gives 0, as does a page whose load event has not ended, so the loop
          // below asks again in both cases.
          return Number(await view.run("page.runScript", { script }).catch(() => 0));
        };
        const times = { on: [] as number[], off: [] as number[] };
        // That is 12 loads for 5 rounds. The blocker is toggled after each, so 6 fall to either
        // side, and 5 remain once the first is dropped.
        for (let round = 0; round < 2 * rounds + 2; round++) {
          const { enabled } = browser.adblock;
          await view.run("navigation.navigate", {
            url: `${address}?${round}`,
            waitUntil: "commit",
          });
          let time = 0;
          while (!time) {
            await new Promise((resolve) => setTimeout(resolve, 100));
            time = await readTime();
          }
          times[enabled ? "on" : "off"].push(time);
          browser.adblock.toggle();
        }
        return times;
      },
      [rules, site.url, rounds] as const,
    );
    // The first of each fills the caches.
    const best = (all: number[]) => Math.min(...all.slice(1));
    return [
      {
        name: `Time of a page with ${pictures} pictures with the ad blocker to that without`,
        value: best(times.on) / best(times.off),
        limit: 1.4,
      },
      {
        name: `Times that the shield is drawn in a frame while ${refusals} requests are refused`,
        value: await countDrawnShields(page, `${site.url}ads`),
        limit: 1,
      },
    ];
  } finally {
    site.close();
    await program.remove();
  }
}

/** With its panel open, which shows each count. */
async function countDrawnShields(page: Page, url: string): Promise<number> {
  await page.evaluate((url) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url }), url);
  await page.getByRole("button", { name: "Shields" }).click();
  const panel = (await panelsOf(page)).getByRole("dialog", { name: "Shields" });
  return panel.evaluate(async (element, refusals) => {
    let [drawn, frames] = [0, 0];
    // The callback runs once for a batch of changes, so this counts updates of the panel and not
    // single nodes.
    const observer = new MutationObserver(() => drawn++);
    observer.observe(element, { subtree: true, childList: true, characterData: true });
    for (; !element.textContent?.includes(`${refusals} trackers`); frames++) {
      await new Promise(requestAnimationFrame);
    }
    // Without this, a panel that never changed would give 0 and pass the limit, and one that was
    // already finished would give 0 / 0.
    if (drawn === 0) throw new Error("The panel has shown no count on its way");
    return drawn / frames;
  }, refusals);
}

async function servePictures() {
  const picture = Buffer.from(smallPng, "base64");
  const server = createServer(({ url = "" }, response) => {
    // "/picture-7" gets the image, exactly "/ads" the script, and anything else, such as "/?3",
    // the page of pictures.
    const isPicture = url.startsWith("/picture");
    const all = Array.from({ length: pictures }, (_, at) => `<img src="/picture-${at}">`).join("");
    const ads = `<script>
      let count = 0;
      setInterval(() => {
        if (count < ${refusals}) new Image().src = "http://ads.localhost/" + count++;
      }, ${refusalMs});
    </script>`;
    response.setHeader("Content-Type", isPicture ? "image/png" : "text/html");
    // Pictures kept from an earlier load would send no requests, and the blocker would have
    // nothing to hold up.
    response.setHeader("Cache-Control", "no-store");
    response.end(isPicture ? picture : url === "/ads" ? ads : all);
  });
  // Port 0 lets the system choose a free one, which is read once the server listens.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const { port } = server.address() as AddressInfo;
  return { url: `http://pictures.localhost:${port}/`, close: () => server.close() };
}
