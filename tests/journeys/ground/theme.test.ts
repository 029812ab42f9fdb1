/*
 * Checks the background colour of the root element, first while the page's assets are held back,
 * then across two windows and with the colour scheme of the system. The first journey reads the
 * colour once, since nothing may have to arrive for it. The second waits for it, because a choice
 * made in one window reaches the other a little later.
 */
import type { Page } from "playwright-core";
import { expect } from "vitest";
import type { ThemeMode } from "#shared/theme/theme-mode.ts";
import { journey } from "../journey.ts";

const dark = "rgb(24, 24, 24)";
const light = "rgb(225, 225, 225)";

const background = (page: Page) =>
  page.evaluate(() => getComputedStyle(document.documentElement).backgroundColor);

const shows = (page: Page, color: string) =>
  page.waitForFunction(
    (expected) => getComputedStyle(document.documentElement).backgroundColor === expected,
    color,
  );

const choose = (page: Page, mode: ThemeMode) =>
  page.evaluate((chosen) => window.__TOVANE_RUNTIME__?.theme.setMode(chosen), mode);

journey("has its colours before any module has arrived", async ({ context, page }) => {
  await page.goto("/");
  // The handler neither answers nor aborts, so these requests hang and the page stays in its early
  // state.
  await context.route("**/assets/*", () => {});
  for (const [mode, color] of Object.entries({ light, dark })) {
    // Storage belongs to an origin, so the visit above has to come first.
    await page.evaluate((value) => localStorage.setItem("tovane:local:theme", value), mode);
    // Waiting for the load event would not end while the assets hang.
    await page.goto("/", { waitUntil: "commit" });
    await page.locator("#boot-overlay svg").waitFor();
    expect(await background(page)).toBe(color);
    const overlay = page.locator("#boot-overlay");
    expect(await overlay.evaluate((element) => getComputedStyle(element).backgroundColor)).toBe(
      color,
    );
  }
});

journey("changes in all windows at once, and with the system", async ({ context, page }) => {
  const second = await context.newPage();
  await Promise.all([page.goto("/"), second.goto("/")]);
  await Promise.all([page, second].map((window) => window.getByLabel("Email").waitFor()));
  await choose(page, "light");
  await shows(second, light);
  // The choice itself has followed, so that the other one can be made there.
  await second.waitForFunction(() => window.__TOVANE_RUNTIME__?.theme.mode === "light");
  await choose(second, "dark");
  await shows(page, dark);

  const setSystem = (colorScheme: "dark" | "light") =>
    Promise.all([page, second].map((window) => window.emulateMedia({ colorScheme })));
  await setSystem("light");
  // Both windows are dark at this point, so light in the second one shows that the new mode has
  // arrived there.
  await choose(page, "system");
  await shows(second, light);
  await setSystem("dark");
  await Promise.all([shows(page, dark), shows(second, dark)]);
  await page.reload();
  await shows(page, dark);
});
