/*
 * Checks how the page copes when a part of its code that loads on demand cannot be had: offline,
 * after a newer release, or for the part that draws toasts. The journeys sign in first or block
 * just one file, so that the program itself runs and only the wanted part is missing.
 */
import type { Page } from "playwright-core";
import { settings } from "../../helpers/page/settings-page.ts";
import { accountButton, chooseInAccountMenu, sidebar } from "../../helpers/page/sidebar.ts";
import { signIn } from "../../helpers/page/sign-in.ts";
import { journey } from "../journey.ts";

const needsNetwork = (page: Page) => page.getByText("This needs a network connection.");
const openSettings = (page: Page) => chooseInAccountMenu(page, "Settings");

async function openNewAgent(page: Page) {
  await sidebar(page).getByRole("button", { name: "Create" }).click();
  await page.getByRole("menuitem", { name: "New agent" }).click();
}

journey("says what needs a network, and opens it once there is one", async ({ context, page }) => {
  await signIn(page);
  // The first menu brings the code that draws panels.
  await accountButton(page).click();
  await page.getByRole("menuitem", { name: "Settings" }).waitFor();
  await page.keyboard.press("Escape");

  await context.setOffline(true);
  await openNewAgent(page);
  await needsNetwork(page).waitFor();
  await page.keyboard.press("Escape");
  await openSettings(page);
  // Looks for the notice inside the surface where settings would stand.
  await page
    .locator("[data-app-surface]")
    .filter({ has: needsNetwork(page) })
    .waitFor();

  // Settings were left open and must appear by themselves once the network is back. The agent
  // dialog was dismissed with Escape, so it is asked for again.
  await context.setOffline(false);
  await settings(page).waitFor();
  await page.keyboard.press("Escape");
  await openNewAgent(page);
  await page.getByRole("dialog", { name: "New agent" }).waitFor();
});

journey("offers a reload when the service has a newer release", async ({ context, page }) => {
  await signIn(page);
  // The trailing star covers whatever follows the name in the built file. A 404 is what a service
  // answers that no longer has the file.
  const isOld = "**/assets/settings-page*";
  await context.route(isOld, (route) => route.fulfill({ status: 404 }));
  await openSettings(page);
  const reload = page.getByRole("button", { name: "Reload" });
  await reload.waitFor();
  // Has to come before the reload, or the fresh page would meet the same 404.
  await context.unroute(isOld);
  await reload.click();
  await openSettings(page);
  await settings(page).waitFor();
});

journey("a toast can be read without the code that draws it", async ({ context, page }) => {
  // Blocked before the sign-in, so the code cannot have been loaded by the time of the toast.
  await context.route("**/assets/inline-overlay-host*", (route) => route.abort());
  await signIn(page);
  await page.evaluate(() => window.__TOVANE_RUNTIME__?.toast.error("The file is not saved."));
  await page.getByText("The file is not saved.").waitFor();
});
