import { type BrowserContext, chromium, type Page } from "playwright-core";
import { test as base, inject } from "vitest";

const serviceUrl = inject("serviceUrl");
const browser = chromium.connect(inject("browserEndpoint"));

interface Journey {
  /** A browser profile of this journey's own; its pages open at the service's address. */
  context: BrowserContext;
  page: Page;
  /** The page that shows every control of the kit. */
  gallery: Page;
}

/** A test that uses the running program as a person does. */
export const journey = base.extend<Journey>({
  // biome-ignore lint/correctness/noEmptyPattern: the runner reads the names a fixture asks for
  context: async ({}, use) => {
    const context = await (await browser).newContext({
      baseURL: serviceUrl,
      locale: "en-US",
      reducedMotion: "reduce",
    });
    await use(context);
    await context.close();
  },
  page: async ({ context }, use) => {
    await use(await context.newPage());
  },
  gallery: async ({ context }, use) => {
    const page = await context.newPage();
    await page.goto(inject("galleryUrl"));
    // Dozens of spinners at once would keep a core busy.
    await page.addStyleTag({ content: "main * { animation: none !important }" });
    await use(page);
  },
});
