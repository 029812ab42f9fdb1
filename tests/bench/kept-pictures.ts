/*
 * Counts the requests that reach a local site when the client's asset cache is told to get 50
 * pictures. The desktop program does so twice with a quit in between, then a browser page does it
 * once. All passes share one counter that askedFor sets back, so they have to run one after the
 * other.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import type { Page } from "playwright-core";
import { DesktopProgram } from "../helpers/desktop-program.ts";
import { signIn } from "../helpers/page/sign-in.ts";
import { emptyThread } from "../helpers/page/thread-pane.ts";
import type { ServiceProcess } from "../helpers/service-process.ts";
import type { Figure } from "./bench.ts";
import { openProfile } from "./meters/browser-profile.ts";

const pictures = 50;

/** What a site is asked for once the desktop program has shown its pictures, and by a browser that shows none yet. */
export async function measureKeptPictures({ url, data }: ServiceProcess): Promise<Figure[]> {
  let asked = 0;
  const site = createServer((_, response) => {
    asked += 1;
    response.setHeader("Content-Type", "image/png").end("A picture");
  }).listen(0, "127.0.0.1");
  await once(site, "listening");
  const { port } = site.address() as AddressInfo;
  const addresses = Array.from({ length: pictures }, (_, n) => `http://127.0.0.1:${port}/${n}.png`);
  const askedFor = async (page: Page) => {
    // Set back before the page is even ready, so requests of its start would count too. The number
    // is read as soon as all pictures are ready.
    asked = 0;
    await emptyThread(page).waitFor();
    await prepare(page, addresses);
    return asked;
  };
  const program = new DesktopProgram(url, data);
  const profile = await openProfile(url);
  try {
    await program.storeAccount();
    const first = await askedFor(await program.start());
    // Proves that the site does count: without this, a program that fetched nothing would pass the
    // second time with a perfect zero.
    if (first !== pictures) throw new Error(`The program has fetched ${first} of ${pictures}`);
    // Just quits and removes nothing, since the second start has to find what the first has kept.
    await program.quit();
    const again = await askedFor(await program.start());
    const browserPage = await profile.context.newPage();
    await signIn(browserPage);
    return [
      { name: `Requests for ${pictures} pictures shown before`, value: again, limit: 0 },
      {
        name: `Requests of a browser beside its ${pictures} images`,
        value: await askedFor(browserPage),
        limit: 0,
      },
    ];
  } finally {
    await profile.close();
    await program.remove();
    site.close();
  }
}

/** As the views do that are about to draw them. */
async function prepare(page: Page, addresses: string[]) {
  // Starts all of them without waiting; the wait below ends once the cache has an address to draw
  // for each. With a limit of zero, a browser has to get there without a request of the cache.
  await page.evaluate((urls) => {
    for (const url of urls) window.__TOVANE_RUNTIME__?.assetCache.ensure({ kind: "icon", url });
  }, addresses);
  await page.waitForFunction((urls) => {
    const cache = window.__TOVANE_RUNTIME__?.assetCache;
    return urls.every((url) => cache?.view({ kind: "icon", url }).readyRenderUri);
  }, addresses);
}
