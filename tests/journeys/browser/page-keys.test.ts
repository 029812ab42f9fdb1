import { setTimeout as wait } from "node:timers/promises";
import type { Page } from "playwright-core";
import { DesktopKeyboard } from "../../helpers/desktop-keyboard.ts";
import { panelsOf } from "../../helpers/page/panels.ts";
import { button, emptyThread } from "../../helpers/page/thread-pane.ts";
import { openAddresses } from "../../helpers/page/web-pages.ts";
import { journey } from "../journey.ts";

const open = (page: Page, url: string) =>
  page.evaluate((url) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url }), url);

/** Of the tab in view. */
const shownAddress = (page: Page) =>
  page.evaluate(() => {
    const tab = window.__TOVANE_RUNTIME__?.panes.work.activeTab;
    return tab?.type === "browser" ? tab.url : null;
  });

const shownZoom = (page: Page) =>
  page.evaluate(() => {
    const tab = window.__TOVANE_RUNTIME__?.panes.work.activeTab;
    return tab?.type === "browser" ? tab.zoomPercent : null;
  });

journey(
  "in a web page the program's keys act, and what is typed next loses no letter",
  async ({ desktop, expect }) => {
    await desktop.storeAccount();
    const page = await desktop.start();
    await emptyThread(page).waitFor();
    const site = desktop.serviceUrl.replace("127.0.0.1", "one.localhost");
    const typed = site.replace("http://", "");
    const shown = () => shownAddress(page);
    const clientHasKeyboard = () => page.evaluate(() => document.hasFocus());
    await open(page, `${site}/form`);
    const view = await desktop.view();
    const field = view.getByRole("textbox").first();
    const keyboard = await DesktopKeyboard.of(desktop);

    await field.click();
    await keyboard.type("two words");
    await keyboard.press("Control+ArrowLeft");
    await keyboard.type("good ");
    await expect.poll(() => field.inputValue()).toBe("two good words");
    await keyboard.press("Control+l");
    await keyboard.type(`${typed}/dark`);
    await keyboard.press("Enter");
    await expect.poll(shown).toBe(`${site}/dark`);
    await expect.poll(clientHasKeyboard).toBe(false);
    // On a Russian keyboard the place of a key counts.
    await keyboard.press("Control+д");
    await keyboard.type(`${typed}/long`);
    await keyboard.press("Enter");
    await expect.poll(shown).toBe(`${site}/long`);
    await expect.poll(clientHasKeyboard).toBe(false);
    // Escape leads into the page. What was typed stays until that is loaded anew.
    const address = page.getByRole("textbox", { name: "Address" });
    await keyboard.press("Control+l");
    await keyboard.type("nowhere");
    await expect.poll(() => address.inputValue()).toBe("nowhere");
    await keyboard.press("Escape");
    await expect.poll(clientHasKeyboard).toBe(false);
    expect(await address.inputValue()).toBe("nowhere");
    await keyboard.press("Control+l");
    await keyboard.type("else");
    await expect.poll(() => address.inputValue()).toBe("else");
    await keyboard.press("Escape");
    await expect.poll(clientHasKeyboard).toBe(false);
    await keyboard.press("Control+=");
    await expect.poll(() => shownZoom(page)).toBe(110);
    await expect.poll(clientHasKeyboard).toBe(false);
    await keyboard.press("Control+r");
    await expect.poll(() => address.inputValue()).toBe(`${typed}/long`);
    await button(page, "Reload").waitFor();
    await keyboard.press("Alt+ArrowLeft");
    await expect.poll(shown).toBe(`${site}/dark`);

    const panels = await panelsOf(page);
    const search = panels.getByRole("dialog").getByRole("combobox");
    await keyboard.press("Control+k");
    await keyboard.type("vault");
    await expect.poll(() => search.inputValue()).toBe("vault");
    await keyboard.press("Escape");
    await search.waitFor({ state: "detached" });

    await keyboard.press("Control+t");
    await keyboard.type("many words");
    await keyboard.press("Enter");
    await expect.poll(shown).toContain("/search?q=many%20words");
    // A panel above the page goes with it.
    await button(page, "Shields").click();
    await panels.getByRole("dialog", { name: "Shields" }).waitFor();
    await keyboard.press("Control+Tab");
    await expect.poll(shown).toBe(`${site}/dark`);
    await panels.getByRole("dialog").waitFor({ state: "detached" });
    await keyboard.press("Control+Tab");
    await expect.poll(shown).toContain("/search");
    await keyboard.press("Control+w");
    await expect.poll(() => openAddresses(page)).toEqual([`${site}/dark`]);

    // A panel that has just closed still gets the first keys, and the page the next ones.
    for (const ms of [0, 15, 60]) {
      await expect.poll(clientHasKeyboard).toBe(false);
      await keyboard.press("Control+k");
      await keyboard.type("vault");
      await expect.poll(() => search.inputValue()).toBe("vault");
      const pressed = [keyboard.press("Escape")];
      await wait(ms / 4);
      for (const key of ["Control+t", ..."many words"]) {
        pressed.push(keyboard.press(key));
        await wait(ms);
      }
      await Promise.all(pressed);
      await expect.poll(() => address.inputValue()).toBe("many words");
      await keyboard.press("Control+w");
      await expect.poll(() => openAddresses(page)).toEqual([`${site}/dark`]);
    }

    // A panel that another one has opened, and that stays, keeps no keys from the client.
    await keyboard.press("Control+k");
    await keyboard.type("find in page");
    await panels.getByRole("option", { name: "Find in page" }).waitFor();
    await keyboard.press("Enter");
    const find = panels.getByRole("textbox", { name: "Find in page" });
    await find.waitFor();
    await view.locator("body").click({ position: { x: 1, y: 1 } });
    await keyboard.press("Control+t");
    await keyboard.type("three");
    await expect.poll(() => address.inputValue()).toBe("three");
    await keyboard.press("Control+w");
    await expect.poll(() => openAddresses(page)).toEqual([`${site}/dark`]);
    await find.waitFor({ state: "detached" });

    // Also while a page is still to get the keyboard.
    for (const ms of [250, 450, 650]) {
      await open(page, `${site}/film`);
      await wait(ms);
      await keyboard.press("Control+l");
      await keyboard.type(`after ${ms}`);
      await expect.poll(() => address.inputValue()).toBe(`after ${ms}`);
      await keyboard.press("Control+w");
      await expect.poll(() => openAddresses(page)).toEqual([`${site}/dark`]);
    }

    const focused = () => view.evaluate(() => document.activeElement?.tagName);
    const selected = () => view.evaluate(() => String(getSelection()).length);
    const leavePage = () =>
      page.locator("[data-region=sidebar]").click({ position: { x: 100, y: 400 } });
    await leavePage();
    await expect.poll(clientHasKeyboard).toBe(true);
    await keyboard.press("Control+a");
    await expect.poll(selected).toBeGreaterThan(100);
    await leavePage();
    await expect.poll(clientHasKeyboard).toBe(true);
    await keyboard.press("Tab");
    await expect.poll(focused).toBe("A");
    await keyboard.press("Shift+Tab");
    await expect.poll(clientHasKeyboard).toBe(true);
    keyboard.close();
  },
);
