import type { Page } from "playwright-core";

declare global {
  interface Window {
    askedByDocument: string[];
  }
}

/** The SDK of analytics comes beside the first view, which does not wait for it. */
const waitedForByNobody = /\/sdk-/;

/** From the page's next load on, notes what its document has asked for before any module runs. */
export async function noteStartRequests(page: Page) {
  await page.addInitScript(() => {
    document.addEventListener(
      "readystatechange",
      () => {
        const elements = document.querySelectorAll("link[rel=modulepreload], script[src]");
        window.askedByDocument = Array.from(elements, (one) => Object(one).href ?? Object(one).src);
      },
      { once: true },
    );
  });
}

/** The scripts of the page so far: those that the document asked for, and those a round trip later. */
export async function startRequests(page: Page): Promise<{ first: string[]; late: string[] }> {
  const first = await page.evaluate(() => window.askedByDocument);
  const all = await page.evaluate(() =>
    performance.getEntriesByType("resource").map(({ name }) => name),
  );
  // What the worker of the database loads is a start of its own.
  const scripts = all.filter((name) => name.endsWith(".js") && !name.includes("worker-"));
  const late = scripts.filter((name) => !first.includes(name) && !waitedForByNobody.test(name));
  return { first, late };
}
