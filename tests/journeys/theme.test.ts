/*
 * Compares the page's background with two fixed colours, first while its scripts are held back and
 * then across two windows of one context. `background` reads the colour once, where it must
 * already be right, while `shows` waits for a change that comes from another window or the system.
 */
import type { Page } from "playwright-core";
import { expect } from "vitest";
import { journey } from "./journey.ts";

const dark = "rgb(24, 24, 24)";
const light = "rgb(225, 225, 225)";

const background = (page: Page) =>
  page.evaluate(() => getComputedStyle(document.documentElement).backgroundColor);

const shows = (page: Page, color: string) =>
  page.waitForFunction(
    (expected) => getComputedStyle(document.documentElement).backgroundColor === expected,
    color,
  );

journey("has its colours before any module has arrived", async ({ context, page }) => {
  // This visit gives the page its origin, whose local storage the loop writes to.
  await page.goto("/");
  await context.route("**/assets/*", () => {});
  for (const [mode, color] of Object.entries({ light, dark })) {
    await page.evaluate((value) => localStorage.setItem("tovane:local:theme", value), mode);
    // The held requests would keep the load event from coming, so this waits only until the
    // navigation is committed.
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
  await page.getByRole("button", { name: "Light" }).click();
  await shows(second, light);
  // The choice itself has followed, so that the other one can be made there.
  await second.getByRole("button", { name: "Dark", pressed: false }).click();
  await shows(page, dark);

  const setSystem = (colorScheme: "dark" | "light") =>
    Promise.all([page, second].map((window) => window.emulateMedia({ colorScheme })));
  // Both windows are dark from the last choice, so turning light below shows that "System" has
  // taken effect.
  await setSystem("light");
  await page.getByRole("button", { name: "System" }).click();
  await shows(second, light);
  await setSystem("dark");
  await Promise.all([shows(page, dark), shows(second, dark)]);
  await page.reload();
  await shows(page, dark);
});
