import { openSettings } from "../../helpers/page/settings-page.ts";
import { emptyThread } from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

journey("a page comes without its ads until the user wants them", async ({ desktop, expect }) => {
  await desktop.storeAccount();
  const page = await desktop.start();
  await emptyThread(page).waitFor();
  const url = `${desktop.serviceUrl.replace("127.0.0.1", "one.localhost")}/ads`;
  await page.evaluate((url) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url }), url);
  const countPictures = async () => {
    const site = await desktop.view();
    await site.waitForLoadState();
    return site
      .locator("img")
      .evaluateAll((all) => (all as HTMLImageElement[]).filter((one) => one.naturalWidth).length);
  };
  await expect.poll(countPictures).toBe(1);

  await openSettings(page);
  await page.getByRole("switch", { name: "Block ads and trackers" }).click();
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "Reload" }).click();
  await expect.poll(countPictures).toBe(3);
});
