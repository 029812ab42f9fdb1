/*
 * Takes one extension through its shortcut, its popup, its panel beside a page and a search from
 * the address field. Its pages are found by address among all pages of the browser context, and
 * most keys go through the keyboard of the desktop instead of a single page. The word typed into
 * the panel is the thread through the middle part: it must outlast a change of tabs and a reload
 * of the window.
 */
import type { Page } from "playwright-core";
import { DesktopKeyboard } from "../../helpers/desktop-keyboard.ts";
import { panelsOf } from "../../helpers/page/panels.ts";
import { button, emptyThread, send } from "../../helpers/page/thread-pane.ts";
import { openAddresses, siteOn, webPage } from "../../helpers/page/web-pages.ts";
import { journey } from "../journey.ts";

journey(
  "an extension stands beside its page, and answers by its key and in the address field",
  async ({ desktop, expect }) => {
    await desktop.storeAccount();
    const page = await desktop.start();
    await emptyThread(page).waitFor();
    const one = siteOn(desktop.serviceUrl);
    const open = (path: string) =>
      page.evaluate((url) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url }), one + path);
    // The page of the extension turns up some time after the click that opens it. The poll only
    // answers yes or no, so the page is looked up again once it is there.
    const ownPage = async (file: string) => {
      const isThere = (each: Page) => each.url().endsWith(`.extension.invalid/${file}`);
      await expect.poll(() => page.context().pages().some(isThere)).toBe(true);
      return page.context().pages().find(isThere) as Page;
    };
    const keyboard = await DesktopKeyboard.of(desktop);
    const dock = page.getByRole("complementary", { name: "Extension side panel" });

    await send(page, "[mock:extensions]");
    await page.getByText("The browser has extensions now.").waitFor();
    await open("/long");
    // The click puts the focus into the web page, where the shortcut has to be answered.
    await (await webPage(page, `${one}/long`)).getByRole("heading").first().click();
    await button(page, "Extensions").waitFor();
    await keyboard.press("Alt+Shift+s");

    await button(page, "Maximize work area").click();
    await button(page, "Extensions").click();
    const panels = await panelsOf(page);
    const shelf = panels.getByRole("group", { name: "Shelf" });
    await shelf.getByRole("button", { name: "Pin extension" }).click();
    await panels.keyboard.press("Escape");
    await button(page, "Shelf").click();
    await (await ownPage("popup.html")).getByText("Show beside the page").click();
    const panel = await ownPage("panel.html");
    const kept = panel.getByRole("listitem");
    await expect.poll(() => kept.count()).toBe(1);
    const search = panel.getByRole("searchbox");
    await search.click();
    await keyboard.type("nothing");
    // The typed word matches nothing, so the list goes from one item to none, which shows that the
    // keys reached the panel.
    await expect.poll(() => kept.count()).toBe(0);

    await open("/form");
    // The panel belongs to the tab of /long. Hidden also holds for an element that is gone, while
    // the detached state asked for at the end needs its removal.
    await dock.waitFor({ state: "hidden" });
    // The mark sits on the old document and shows up as data-is-old. The wait for a root without
    // it can therefore only be met by the new document.
    const reload = () => {
      document.documentElement.dataset.isOld = "";
      location.reload();
    };
    // The reload may end the page before evaluate has its answer, so that error is dropped. The
    // next wait tells whether the reload took place.
    await page.evaluate(reload).catch(() => {});
    await page.locator("html:not([data-is-old])").waitFor();
    // The program leads back to the tab that was used last before that.
    await button(page, "Extensions").waitFor();
    await page.getByRole("tab").first().click();
    await dock.waitFor();
    // A panel that had been loaded anew would have an empty field.
    expect(await search.inputValue()).toBe("nothing");

    await page.getByRole("tab").last().click();
    await dock.waitFor({ state: "hidden" });
    await keyboard.press("Control+l");
    await keyboard.type("shelf long");
    await keyboard.press("Enter");
    // The word "shelf" addresses the extension and "long" is what it gets. The tab that showed
    // /form now shows /long, hence the same address twice.
    await expect.poll(() => openAddresses(page)).toEqual([`${one}/long`, `${one}/long`]);

    await page.getByRole("tab").first().click();
    await dock.waitFor();
    await dock.getByRole("button", { name: "Close" }).click();
    await dock.waitFor({ state: "detached" });
  },
);
