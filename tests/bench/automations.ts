import type { Browser } from "playwright-core";
import { serveGallery } from "../journeys/gallery.ts";
import type {} from "./automations-page.ts";
import type { Figure } from "./bench.ts";

const automationCount = 1000;

export async function measureAutomations(browser: Browser): Promise<Figure[]> {
  const server = await serveGallery("../tests/bench/automations-page.ts");
  const page = await browser.newPage();
  try {
    await page.goto(server.url);
    await page.waitForFunction(() => window.benchAutomations);
    const count = automationCount;
    const { nextRuns, texts } = await page.evaluate((n) => window.benchAutomations(n), count);
    return [
      { name: `Next runs for a change of one of ${count} automations`, value: nextRuns, limit: 1 },
      { name: "Automations whose texts are made again for it", value: texts, limit: 1 },
    ];
  } finally {
    await page.close();
    await server.close();
  }
}
