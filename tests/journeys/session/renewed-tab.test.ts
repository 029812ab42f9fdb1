/*
 * Serves a page marked with an old build number and waits until the tab has replaced it with the
 * current one by loading again.
 */
import type { Route } from "playwright-core";
import { storeAccount } from "../../helpers/page/sign-in.ts";
import { journey } from "../journey.ts";

journey("a tab with the client of before an update loads anew", async ({ page }) => {
  await storeAccount(page);
  const bringBack = async (route: Route) => {
    const answer = await route.fetch();
    // The lookbehind keeps the attribute itself, so content="57" becomes content="1".
    const body = (await answer.text()).replace(/(?<=tovane-build" content=")\d+/, "1");
    await route.fulfill({ response: answer, body });
  };
  // Only the first answer is altered; the tab's own reload gets the real page.
  await page.route("/", bringBack, { times: 1 });
  await page.goto("/");
  await page.locator('meta[name="tovane-build"][content="1"]').waitFor({ state: "attached" });
  await page.locator('meta[name="tovane-build"]:not([content="1"])').waitFor({ state: "attached" });
});
