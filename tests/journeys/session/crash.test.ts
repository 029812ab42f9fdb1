/*
 * Checks what a visitor sees when the page fails to start: code that does not match its
 * environment, code that never arrives, an exception during the start, and stores that fail once.
 * The journeys install their fault through a route or an init script before the first goto,
 * because the start would otherwise run without it. Two of them also count navigations, which
 * tells a single load or reload from a loop.
 */
import type { Page } from "playwright-core";
import { expect } from "vitest";
import { openSpace } from "../../helpers/page/sidebar.ts";
import { storeAccount } from "../../helpers/page/sign-in.ts";
import { copyingJourney, journey } from "../journey.ts";

/**
 * Counts from the moment of the call, so it has to be called before goto. The returned function
 * reads the running total.
 */
function countLoads(page: Page) {
  let loads = 0;
  page.on("request", (request) => {
    if (request.isNavigationRequest()) loads++;
  });
  return () => loads;
}

copyingJourney("shows what is wrong when the page cannot start", async ({ context, page }) => {
  // The code of a build whose STORAGE_BUCKET_NAME is that of another environment.
  await context.route("**/assets/*.js", async (route) => {
    const response = await route.fetch();
    const code = await response.text();
    // The backticks are part of the search, so only a template literal matches. Scripts without it
    // pass through unchanged.
    const body = code.replace("`tovane-drive-local`", "`tovane-drive-prod`");
    await route.fulfill({ response, body });
  });
  const loads = countLoads(page);
  await page.goto("/");

  const reason = "STORAGE_BUCKET_NAME expected tovane-drive-local, got tovane-drive-prod";
  await page.getByRole("paragraph").filter({ hasText: reason }).waitFor();
  // The goto is one load, and the page has loaded once more by itself. A third would mean that it
  // keeps trying.
  expect(loads()).toBe(2);

  await page.getByRole("button", { name: "Copy" }).click();
  await page.getByRole("button", { name: "Copied" }).waitFor();
  expect(await page.evaluate(() => navigator.clipboard.readText())).toContain(`Error: ${reason}`);

  // The wait starts before the click, so the load event cannot be missed. Without it, the
  // paragraph below could still be that of the old page.
  await Promise.all([
    page.waitForEvent("load"),
    page.getByRole("button", { name: "Retry" }).click(),
  ]);
  await page.getByRole("paragraph").filter({ hasText: reason }).waitFor();
});

journey("says so when its code does not arrive", async ({ context, page }) => {
  await context.route("**/assets/*.js", (route) => route.abort());
  await page.goto("/");
  await page.getByText("The page's code could not be loaded").waitFor();
  await context.unroute("**/assets/*.js");
  await page.getByRole("button", { name: "Retry" }).click();
  await page.getByLabel("Email").waitFor();
});

journey("shows an error of its start once, without loading again and again", async ({ page }) => {
  const loads = countLoads(page);
  await page.addInitScript(() => {
    Object.defineProperty(document, "cookie", {
      set() {
        throw new Error("no cookies here");
      },
    });
  });
  await page.goto("/");
  await page.getByRole("paragraph").filter({ hasText: "no cookies here" }).waitFor();
  await page.locator("#boot-overlay").waitFor({ state: "detached" });
  expect(loads()).toBe(1);
});

journey("starts its stores again after one of them has failed", async ({ page }) => {
  await page.addInitScript(() => {
    Object.defineProperty(window, "__TOVANE_RUNTIME__", {
      configurable: true,
      // Runs when the page assigns its runtime. It removes itself, which needs configurable, so a
      // later assignment makes an ordinary property.
      set({ shell }) {
        Reflect.deleteProperty(window, "__TOVANE_RUNTIME__");
        // This own init hides the inherited one for a single call: it deletes itself before it
        // throws, and Retry then reaches the real one.
        shell.init = () => {
          delete shell.init;
          throw new Error("not yet");
        };
      },
    });
  });
  await storeAccount(page);
  await page.goto("/");
  await page.getByText("Failed to initialize: not yet").waitFor();
  await page.locator("#boot-overlay").waitFor({ state: "detached" });
  await page.getByRole("button", { name: "Retry" }).click();
  await openSpace(page, "Home").waitFor();
});
