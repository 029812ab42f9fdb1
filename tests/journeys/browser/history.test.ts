/*
 * Visits sample pages and follows them through the recent pages of the command panel and the
 * history in the settings, where they are removed one by one and then all together. One page is
 * opened incognito and must appear in neither place. The clearing is first tried with the service
 * stopped, to see that the failure is told and can be repeated.
 */
import type { Page } from "playwright-core";
import { panelsOf } from "../../helpers/page/panels.ts";
import { openSettings } from "../../helpers/page/settings-page.ts";
import { journey } from "../journey.ts";

const openPage = (page: Page, url: string, incognito = false) =>
  page.evaluate((request) => window.__TOVANE_RUNTIME__?.browser.openUrl(request), {
    url,
    incognito,
  });

journey(
  "pages that were visited are among the recent things until they are cleared, incognito ones never",
  async ({ ownDesktop: desktop, ownService, expect }) => {
    await desktop.storeAccount();
    const page = await desktop.start();
    await page.getByRole("textbox", { name: "Message" }).waitFor();
    const site = ownService.url.replace("127.0.0.1", "one.localhost");
    // The incognito page comes first, so it has had the most time to turn up by the time the other
    // three are listed.
    await openPage(page, `${site}/dark`, true);
    for (const path of ["/", "/form", "/long"]) await openPage(page, site + path);

    const panels = await panelsOf(page);
    await page.keyboard.press("Control+k");
    // Takes the direct children of the list, headings included, because the heading "Recent pages"
    // marks where the pages begin.
    const listed = () => panels.getByRole("listbox").locator("> *").allTextContents();
    const titles = ["Guest book – One", "Our history – One", "Welcome – One"];
    await expect
      .poll(async () => {
        const rows = await listed();
        const pages = rows.slice(rows.indexOf("Recent pages") + 1);
        // Cuts each row off where its address begins, which leaves the title. Sorting takes the
        // order out of the comparison, while an extra row would still fail it.
        return pages.map((row) => row.replace(/one\.localhost.*/, "")).sort();
      })
      .toEqual(titles);
    await panels.keyboard.press("Escape");

    await openSettings(page);
    const history = page.getByRole("region", { name: "History", exact: true });
    const rows = history.getByRole("group");
    // Three groups for three ordinary visits: the incognito one would make a fourth.
    await expect.poll(() => rows.count()).toBe(3);
    await history.getByRole("button", { name: "Options for Welcome – One" }).click();
    await panels.getByRole("menuitem", { name: "Remove from history" }).click();
    await expect.poll(() => rows.count()).toBe(2);

    const clear = panels.getByRole("button", { name: "Clear history" });
    await ownService.stop();
    await history.getByRole("button", { name: "Clear browsing data" }).click();
    await panels.getByRole("menuitem", { name: "Last hour" }).click();
    await clear.click();
    // The dialog must stay open after the failure, since the same button is pressed again once the
    // service is back.
    await panels.getByRole("alert").getByText("Couldn't reach the server").waitFor();
    await ownService.restart();
    await clear.click();
    await history.getByText("No browsing history yet.").waitFor();
  },
);
