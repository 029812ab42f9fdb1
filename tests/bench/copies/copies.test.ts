/*
 * Registers JOURNEY_COPIES journeys, each of which opens the start page and fills in an email.
 */
import { journey } from "../../journeys/journey.ts";

for (let copy = 1; copy <= Number(process.env.JOURNEY_COPIES); copy++) {
  journey(`opens the first view, copy ${copy}`, async ({ page }) => {
    await page.goto("/");
    await page.getByLabel("Email").fill("anna@test.example");
  });
}
