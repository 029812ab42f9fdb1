/*
 * Registers the same journey as many times as JOURNEY_COPIES says; without that variable Number
 * gives NaN and none is registered.
 */
import { journey } from "../journeys/journey.ts";

for (let copy = 1; copy <= Number(process.env.JOURNEY_COPIES); copy++) {
  journey(`opens the first view, copy ${copy}`, async ({ page }) => {
    await page.goto("/");
    await page.getByRole("button", { name: "Light" }).click();
    await page.locator('html[data-theme="light"]').waitFor();
  });
}
