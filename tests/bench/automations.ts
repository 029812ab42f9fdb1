import type { Browser } from "playwright-core";
import { serveGallery } from "../helpers/gallery.ts";
import { signIn } from "../helpers/page/sign-in.ts";
import type { Figure } from "./bench.ts";
import { openProfile } from "./meters/browser-profile.ts";
import { countRenders, rendersOf, waitForLateViews } from "./meters/render-count.ts";
import type {} from "./pages/automations-page.ts";

const automationCount = 1000;
/** The field itself, its label with the text in it, and the input. */
const viewsOfField = 5;

export async function measureAutomations(browser: Browser): Promise<Figure[]> {
  const server = await serveGallery("../tests/bench/pages/automations-page.ts");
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

/** How much of the dialog a key draws again. */
export async function measureAutomationForm(url: string): Promise<Figure[]> {
  const { close, context } = await openProfile(url);
  try {
    const page = await context.newPage();
    await page.addInitScript(countRenders);
    await signIn(page);
    await page.evaluate(async () => {
      const panel = await window.__TOVANE_RUNTIME__?.automations.openPanel();
      panel?.editor.openNew();
    });
    const figures: Figure[] = [];
    for (const name of ["Prompt", "Name"]) {
      await page.getByRole("textbox", { name, exact: true }).fill("Some words");
      await waitForLateViews(page);
      const value = await rendersOf(page, async () => {
        await page.keyboard.type("x");
        await page.waitForTimeout(500);
      });
      figures.push({
        name: `Views of an automation's form drawn by a key in "${name}"`,
        value,
        limit: viewsOfField,
      });
    }
    return figures;
  } finally {
    await close();
  }
}
