/*
 * Checks toasts from two sides: when the code that draws them is fetched, and what a long error
 * lets the user do. The first journey records the page's requests and raises a toast through the
 * runtime. The second fills in the gallery's form through `showToast`, then compares the clipboard
 * with the full message.
 */
import type { Page } from "playwright-core";
import { expect, vi } from "vitest";
import { journey } from "./journey.ts";

const toast = (page: Page, text: string) => page.getByRole("listitem").filter({ hasText: text });

const readClipboard = (page: Page) => page.evaluate(() => navigator.clipboard.readText());

async function showToast(page: Page, type: string, message: string) {
  await page.getByLabel("Type").selectOption(type);
  await page.getByLabel("Message").fill(message);
  await page.getByLabel("Duration").fill("0");
  await page.getByRole("button", { name: "Show", exact: true }).click();
}

journey("loads what draws panels with the first toast", async ({ page }) => {
  const loaded: string[] = [];
  // Listening starts before the page is opened, or the first requests would be missing from the
  // list.
  page.on("request", (request) => loaded.push(request.url()));
  const overlayCode = () => loaded.filter((url) => url.includes("overlay"));
  await page.goto("/");
  await page.getByRole("button", { name: "System" }).click();
  expect(overlayCode()).toEqual([]);

  await page.evaluate(() => window.__TOVANE_RUNTIME__?.toast.success("Saved"));
  await toast(page, "Saved").waitFor();
  expect(overlayCode()).toHaveLength(1);
});

journey("copies a long error and leaves its toast open", async ({ gallery, context }) => {
  await context.grantPermissions(["clipboard-read", "clipboard-write"]);
  // This has 10 + 38 × 5 = 200 characters. The first 79 are 10 + 13 × 5 + 4, so the cut falls
  // right after a "save" and not on a space.
  const message = `Could not ${"save ".repeat(38)}`;
  await showToast(gallery, "error", message);

  const error = toast(gallery, "Could not");
  await error.getByText(`${message.slice(0, 79)}...`, { exact: true }).waitFor();
  await error.getByRole("button", { name: "Copy" }).click();
  await vi.waitFor(async () => expect(await readClipboard(gallery)).toBe(message));
  expect(await error.isVisible()).toBe(true);
});
