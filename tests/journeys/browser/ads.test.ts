/*
 * Takes one browser tab through shields, cookies and permissions, and checks how far each setting
 * reaches. Two hosts offer the same pages, so what is changed for one can be compared with the
 * other. `url` is the shared state: `goTo` sets it, and `countPictures` and `visit` use it to find
 * the web page that the tab shows.
 */
import { panelsOf } from "../../helpers/page/panels.ts";
import { openSettings } from "../../helpers/page/settings-page.ts";
import { button, emptyThread } from "../../helpers/page/thread-pane.ts";
import { siteOn, webPage } from "../../helpers/page/web-pages.ts";
import { journey } from "../journey.ts";

journey("what a site loads and keeps is up to the user", async ({ desktop, expect }) => {
  await desktop.storeAccount();
  const page = await desktop.start();
  await emptyThread(page).waitFor();
  const one = siteOn(desktop.serviceUrl);
  const two = one.replace("one", "two");
  const panels = await panelsOf(page);
  let url = `${one}/ads`;
  await page.evaluate((url) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url }), url);
  const goTo = async (next: string) => {
    // Set before the move, so the polls that follow look for the new page and can't be content
    // with the old one.
    url = next;
    await page.evaluate((url) => {
      const { browser, panes } = Object(window.__TOVANE_RUNTIME__);
      return browser.navigateView(panes.work.activeTab.browserTabId, url);
    }, next);
  };
  const countPictures = async () => {
    const site = await webPage(page, url);
    await site.waitForLoadState();
    // A picture that was blocked has a natural width of 0. Of the three on the page, one counts
    // with shields up and all three with shields down.
    return site
      .locator("img")
      .evaluateAll((all) => (all as HTMLImageElement[]).filter((one) => one.naturalWidth).length);
  };
  await expect.poll(countPictures).toBe(1);

  const shields = button(page, "Shields");
  // The two pictures that didn't load. The two requests made below bring the number to 4.
  await expect.poll(() => shields.textContent()).toBe("2");
  const fetched = await (await webPage(page, url)).evaluate(() => {
    const tracker = `//ads.localhost:${location.port}/goats.svg`;
    // With "no-cors" a missing CORS header doesn't reject the request, so that can't pass for a
    // block. The protocol is written in because a worker made from a blob has no host to complete
    // the address with.
    const ask = `fetch("${location.protocol}${tracker}", { mode: "no-cors" }).then(() => "came", () => "refused")`;
    const worker = new Worker(URL.createObjectURL(new Blob([`${ask}.then(postMessage)`])));
    const told = new Promise((resolve) => worker.addEventListener("message", resolve));
    return Promise.all([
      // biome-ignore lint/security/noGlobalEval: the same text runs in both.
      eval(ask),
      told.then((event) => (event as MessageEvent).data),
    ]);
  });
  expect(fetched).toEqual(["refused", "refused"]);
  await expect.poll(() => shields.textContent()).toBe("4");
  // A click in the site takes the keyboard away from the client. That is the state the panel has
  // to restore once it closes.
  await (await webPage(page, url)).getByRole("heading").click();
  const clientHasKeyboard = () => page.evaluate(() => document.hasFocus());
  await expect.poll(clientHasKeyboard).toBe(false);
  await page.evaluate(() => {
    // Keeps the client busy for 200 ms the first time it gets the focus, so the panel must open,
    // and later give the keyboard back, even when the client reacts late.
    const beBusy = () => {
      for (const end = performance.now() + 200; performance.now() < end; );
    };
    window.addEventListener("focus", beBusy, { once: true });
  });
  await shields.click();
  await panels.getByRole("switch", { name: "Toggle shields" }).click();
  await panels.getByText("Shields down for this site").waitFor();
  await panels.keyboard.press("Escape");
  await panels.getByRole("dialog").waitFor({ state: "detached" });
  // It is back where it was.
  expect(await clientHasKeyboard()).toBe(false);
  await button(page, "Reload").click();
  await expect.poll(countPictures).toBe(3);
  // Shields went down for the first site alone, so the second still shows a single picture.
  await goTo(`${two}/ads`);
  await expect.poll(countPictures).toBe(1);

  await openSettings(page);
  await page.getByRole("switch", { name: "Block ads and trackers" }).click();
  await page.keyboard.press("Escape");
  // The tab is still at the second site. After the reload the general switch must let all three
  // pictures through there, without an exception for that site.
  await button(page, "Reload").click();
  await expect.poll(countPictures).toBe(3);

  // The page tells its visitor how often they came, which shows whether its cookie is still there.
  const visit = async () => (await webPage(page, url)).locator(".lead").textContent();
  await goTo(`${one}/form`);
  await expect.poll(visit).toBe("Visit 1");
  await goTo(`${two}/form`);
  await expect.poll(visit).toBe("Visit 1");
  await button(page, "Reload").click();
  await expect.poll(visit).toBe("Visit 2");
  await button(page, "Site information").click();
  await panels.getByRole("button", { name: "1 cookie in use" }).click();
  await panels.getByRole("button", { name: "Delete cookies for two.localhost" }).click();
  await panels.getByText("No cookies stored").waitFor();
  await panels.getByRole("button", { name: "Permissions" }).click();
  await panels.getByRole("switch", { name: "Microphone" }).click();
  await panels.getByRole("button", { name: "Permissions (1)" }).waitFor();
  // It was about this page alone.
  await goTo(`${one}/form`);
  await panels.getByRole("dialog").waitFor({ state: "detached" });
  // The first site was at 1 before, and deleting the other's cookies left its own alone, so it
  // counts on to 2. The second had reached 2 and starts again at 1.
  await expect.poll(visit).toBe("Visit 2");
  await goTo(`${two}/form`);
  await expect.poll(visit).toBe("Visit 1");
});
