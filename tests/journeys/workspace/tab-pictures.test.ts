import type { Page } from "playwright-core";
import { DesktopKeyboard } from "../../helpers/desktop-keyboard.ts";
import { panelsOf } from "../../helpers/page/panels.ts";
import { tabNamed } from "../../helpers/page/tab-strip.ts";
import { button, emptyThread } from "../../helpers/page/thread-pane.ts";
import { siteOn, webPage } from "../../helpers/page/web-pages.ts";
import { journey } from "../journey.ts";

const activeTab = (page: Page, name: string) =>
  page.getByRole("tab", { name, exact: true, selected: true });

journey(
  "pictures of tabs stand for them while keys are held, and below the sidebar that slides over a page",
  async ({ desktop, expect }) => {
    const site = siteOn(desktop.serviceUrl);
    await desktop.storeAccount();
    const page = await desktop.start();
    await emptyThread(page).waitFor();
    const names = ["Welcome – Site 1", "Welcome – Site 2", "Welcome – Site 3"];
    for (const [index, name] of names.entries()) {
      const url = `${site.replace("one", `site${index + 1}`)}/`;
      await page.evaluate((url) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url }), url);
      await activeTab(page, name).waitFor();
      await page.waitForFunction((count) => {
        const snapshots = window.__TOVANE_RUNTIME__?.tabs.snapshots;
        return (snapshots?.count ?? 0) > count;
      }, index);
    }

    const keyboard = await DesktopKeyboard.of(desktop);
    const panels = await panelsOf(page);
    const marked = panels.locator("button[aria-current]");
    const hold = async (steps: number) => {
      await keyboard.down("Control");
      for (let step = 0; step < steps; step++) await keyboard.down("Control+ ");
    };
    // From the last page by way of the conversation to the first.
    await (await webPage(page, `${site.replace("one", "site3")}/`)).locator("h1").click();
    await hold(2);
    await expect.poll(() => marked.textContent()).toBe("Welcome – Site 1");
    const picture = marked.locator("img");
    const width = () => picture.evaluate((image: HTMLImageElement) => image.naturalWidth);
    await expect.poll(width).toBeGreaterThan(100);
    await keyboard.up("Control");
    await activeTab(page, "Welcome – Site 1").waitFor();
    await marked.waitFor({ state: "detached" });

    await page.evaluate(() => window.__TOVANE_RUNTIME__?.panes.setWorkVisible(false));
    await tabNamed(page, "Welcome – Site 1").waitFor({ state: "hidden" });
    await hold(3);
    await expect.poll(() => marked.textContent()).toBe("Welcome – Site 3");
    await keyboard.up("Control");
    await activeTab(page, "Welcome – Site 3").waitFor();

    await keyboard.press("Control+e");
    await button(page, "Show sidebar").last().waitFor();
    const place = page.locator("[data-webcontents-host]").last();
    await page.evaluate(() => window.__TOVANE_RUNTIME__?.frame.requestPeek());
    const backdrop = page.locator("[data-webcontents-host] > img");
    await backdrop.waitFor();
    const pictureWidth = await backdrop.evaluate((image: HTMLImageElement) => image.naturalWidth);
    expect(pictureWidth).toBe(Math.round((await place.boundingBox())?.width ?? 0));
    await page.evaluate(() => window.__TOVANE_RUNTIME__?.frame.endPeek());
    await backdrop.waitFor({ state: "detached" });
  },
);
