/*
 * Gives an extension work on two sample sites: it bookmarks a link through an entry in the context
 * menu, and it keeps pictures away from the other site. The first effect is read from the bookmark
 * tree of the app, the second from the page after a reload. Both effects take a while to set in,
 * so whole actions are repeated in polls, not just the checks.
 */
import { chooseInHostPages } from "../../helpers/desktop-pages.ts";
import { button, emptyThread, send } from "../../helpers/page/thread-pane.ts";
import { openShelfOptions, siteOn, webPage } from "../../helpers/page/web-pages.ts";
import { journey } from "../journey.ts";

journey(
  "an extension keeps a link among the bookmarks, and pictures away from pages",
  async ({ desktop, expect }) => {
    await desktop.storeAccount();
    const page = await desktop.start();
    await emptyThread(page).waitFor();
    const one = siteOn(desktop.serviceUrl);
    const two = one.replace("one.", "two.");
    const open = (url: string) =>
      page.evaluate((url) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url }), url);
    await send(page, "[mock:extensions]");
    await page.getByText("The browser has extensions now.").waitFor();

    await open(`${one}/`);
    const site = await webPage(page, `${one}/`);
    // A try first looks for the entry in a menu that is already open. If it is not there, the
    // right click opens a menu for the next try, so the first one normally returns false.
    const chooseEntry = async () => {
      if (await chooseInHostPages(desktop.debugPort, "Put on the shelf")) return true;
      await site.getByRole("link", { name: "Guest book" }).click({ button: "right" });
      return false;
    };
    // The extension adds its entry once it runs, and not to a menu that is open by then.
    await expect.poll(chooseEntry, { interval: 500 }).toBe(true);
    // Pairs the title of each folder in the bar with the titles directly inside it. A second copy
    // of the link would add a pair and fail the comparison.
    const kept = () =>
      page.evaluate(async () => {
        const tree = await window.__TOVANE_RUNTIME__?.bookmarks.readTree();
        return tree
          ?.root("bar")
          ?.children.flatMap((folder) =>
            folder.children.map(({ row }) => [folder.row.title, row.title]),
          );
      });
    await expect.poll(kept).toEqual([["Shelf", "Guest book"]]);

    await page.evaluate(() => window.__TOVANE_RUNTIME__?.browser.adblock?.toggle());
    await open(`${two}/`);
    const neighbour = await webPage(page, `${two}/`);
    const picture = neighbour.locator("main img").first();
    // The picture must be seen once before the rule is set, or its absence later would prove
    // nothing.
    await picture.waitFor();
    const options = await openShelfOptions(page);
    await options.getByLabel("No pictures from two.localhost").check();
    // The index starts at zero, so this is the second tab, that of the second site, on which
    // Reload has to act.
    await page.getByRole("tab").nth(1).click();
    // A rule about pictures works on requests made after it is in force, so each try loads the
    // page again.
    const showsPicture = async () => {
      await button(page, "Reload").click();
      await neighbour.waitForLoadState();
      return picture.isVisible();
    };
    await expect.poll(showsPicture).toBe(false);
  },
);
