import type { Page } from "playwright-core";

declare global {
  interface Window {
    askedByDocument: string[];
  }
}

/**
 * No view waits for the SDK of analytics, for the composer's editor or for the microphone. The worker of the
 * database loads by itself, beside the page.
 */
const besideThePage = /\/(sdk|host-worker|worker|message-field|mention-search|microphone|writing)-/;
/** What the sign-in form has fetched once it stands, for the sign-in to come. */
const forTheSignIn = /\/(engine|sign-in-client)-/;

/** From the page's next load on, notes what its document has asked for before any module runs. */
export async function noteStartRequests(page: Page) {
  await page.addInitScript(() => {
    // What is fetched when the page is idle is no part of its start.
    window.requestIdleCallback = () => 0;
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
  const { first, all, isSignedIn } = await page.evaluate(() => ({
    first: window.askedByDocument,
    all: performance.getEntriesByType("resource").map(({ name }) => name),
    isSignedIn: window.__TOVANE_RUNTIME__?.session.hasActiveSession,
  }));
  const late = all
    .filter((name) => name.endsWith(".js") && !first.includes(name) && !besideThePage.test(name))
    .filter((name) => isSignedIn || !forTheSignIn.test(name));
  return { first, late };
}
