/*
 * Compares the cost of drawing Markdown as a reply grows, as a finished message and as an editable
 * document, and counts what a change of theme draws again. One page of the gallery does all the
 * timing; a second one, with a render counter, is opened afterwards so that counting cannot slow
 * the timed runs. Most figures are ratios of times from the same page, which makes them depend
 * less on the speed of the machine.
 */
import type { Browser } from "playwright-core";
import { serveGallery } from "../helpers/gallery.ts";
import type { Figure } from "./bench.ts";
import { countRenders, rendersOf } from "./meters/render-count.ts";
import type {} from "./pages/markdown-page.tsx";

const rounds = 21;

/** What a streaming reply costs to draw, against a renderer that takes the whole text each time. */
export async function measureMarkdown(browser: Browser): Promise<Figure[]> {
  const server = await serveGallery("../tests/bench/pages/markdown-page.tsx");
  const context = await browser.newContext({ locale: "en-US" });
  // Init scripts run before those of the page, so they have to be added before it is loaded. The
  // first run is thrown away, and the wait for a highlighted keyword keeps the start of
  // highlighting out of the later times.
  const open = async (...scripts: (() => void)[]) => {
    const page = await context.newPage();
    await page.addInitScript("globalThis.__name = (value) => value");
    for (const script of scripts) await page.addInitScript(script);
    await page.goto(server.url);
    await page.waitForFunction(() => window.benchMarkdown);
    await page.evaluate(() => window.benchMarkdown.eventMs("ours", 10_000));
    await page.locator("pre .kw").first().waitFor();
    return page;
  };

  try {
    const page = await open();
    const eventMs = (...given: Parameters<Window["benchMarkdown"]["eventMs"]>) =>
      page.evaluate((values) => window.benchMarkdown.eventMs(...values), given);
    // A round takes a few milliseconds, and whatever disturbs it only adds: the fastest one counts.
    let [short, middle, long] = [Infinity, Infinity, Infinity];
    // The three lengths take turns within a round, so that a slow spell of the machine does not
    // fall on one length alone.
    for (let round = 0; round < rounds; round++) {
      long = Math.min(long, await eventMs("ours", 50_000));
      short = Math.min(short, await eventMs("ours", 5000));
      middle = Math.min(middle, await eventMs("ours", 10_000));
    }
    const plain = Math.min(await eventMs("plain", 10_000), await eventMs("plain", 10_000));

    const openMs = (...given: Parameters<Window["benchMarkdown"]["openMs"]>) =>
      page.evaluate((values) => window.benchMarkdown.openMs(...values), given);
    let [asDocument, asMessage] = [Infinity, Infinity];
    for (let round = 0; round < 5; round++) {
      asDocument = Math.min(asDocument, await openMs("document", 200_000));
      asMessage = Math.min(asMessage, await openMs("finished", 200_000));
    }

    // The counter has to be there before the page draws anything, hence a new page instead of the
    // one above.
    const counting = await open(countRenders);
    // The wait for the attribute belongs to the counted action: without it the count could end
    // before the new theme is applied.
    const redrawn = await rendersOf(counting, async () => {
      await counting.evaluate(() => window.benchMarkdown.switchTheme());
      await counting.locator('html[data-theme="light"]').waitFor();
    });
    // With 0.5 ms for an event here and 10 ms for the plain renderer, the first value is 5 %.
    return [
      {
        name: "An event at 10,000 characters, to a plain renderer's",
        value: (100 * middle) / plain,
        limit: 10,
        unit: " %",
      },
      { name: "An event at 50,000 characters, to one at 5,000", value: long / short, limit: 1.5 },
      {
        name: "200 KB as a document that can be edited, to the same as a message",
        value: (100 * asDocument) / asMessage,
        limit: 100,
        unit: " %",
      },
      { name: "Views of a reply drawn again for a new theme", value: redrawn, limit: 0 },
    ];
  } finally {
    // This closes both pages too, before their server goes.
    await context.close();
    await server.close();
  }
}
