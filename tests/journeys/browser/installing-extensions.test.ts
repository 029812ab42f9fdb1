import type { Page } from "playwright-core";
import { ask } from "#platform/service/test-requests.ts";
import { panelsOf } from "../../helpers/page/panels.ts";
import { emptyThread } from "../../helpers/page/thread-pane.ts";
import { siteOn, webPage } from "../../helpers/page/web-pages.ts";
import { journey } from "../journey.ts";

journey(
  "an extension comes from the store into all windows, and goes from them again",
  async ({ ownDesktop, expect }) => {
    const { serviceUrl } = ownDesktop;
    await ownDesktop.storeAccount();
    const page = await ownDesktop.start();
    await emptyThread(page).waitFor();
    const open = (url: string, client = page) =>
      client.evaluate((to) => void window.__TOVANE_RUNTIME__?.browser.openUrl({ url: to }), url);
    const storeUrl = `${serviceUrl.replace("127.0.0.1", "webstore.localhost")}/`;
    await page.evaluate(() => window.tovane?.windowOps?.newWindow());
    const windows = await ownDesktop.windows(2);
    const other = windows.find((each) => each !== page) as Page;
    await emptyThread(other).waitFor();
    await open(`${siteOn(serviceUrl)}/`, other);

    const fault = { method: "GET", path: "/service/update2/crx", status: 500, times: 1 };
    await ask(serviceUrl, "POST /dev/faults", fault);
    await open(storeUrl);
    const store = await webPage(page, storeUrl);
    await store.getByRole("link", { name: "Shelf" }).click();
    const add = store.getByRole("button", { name: "Add to Chrome" });
    const dialog = (await panelsOf(page)).getByRole("dialog");
    const install = dialog.getByRole("button", { name: "Install extension" });
    await add.click();
    await dialog.getByText("500").waitFor();
    await dialog.getByRole("button", { name: "Cancel" }).click();
    await add.click();
    await dialog.getByText("bookmarks", { exact: true }).waitFor();
    await install.click();
    await add.waitFor();
    const menu = (each: Page) => each.getByRole("button", { name: "Extensions" });
    for (const each of windows) await menu(each).waitFor();

    await page.getByRole("button", { name: "Maximize work area" }).click();
    await menu(page).click();
    const panels = await panelsOf(page);
    await panels.getByRole("button", { name: "Pin extension" }).click();
    await panels.keyboard.press("Escape");
    const formUrl = `${siteOn(serviceUrl)}/form`;
    await open(formUrl);
    const form = await webPage(page, formUrl);
    await form.getByRole("textbox", { name: "Name" }).click();
    const button = page.getByRole("button", { name: "Shelf" });
    await button.click();
    const id = /[a-z]{32}/.exec(store.url())?.[0];
    const popup = await webPage(page, `https://${id}.extension.invalid/popup.html`);
    await popup.getByRole("button", { name: "Shelf – Extensions" }).waitFor();
    await expect.poll(() => popup.evaluate(() => document.hasFocus())).toBe(true);
    // It may have gone before the key is let go.
    await popup.keyboard.press("Escape").catch(() => {});
    await expect.poll(() => popup.isClosed()).toBe(true);
    await expect.poll(() => form.evaluate(() => document.hasFocus())).toBe(true);

    await button.click({ button: "right" });
    await ownDesktop.chooseFromMenu("Remove extension");
    await dialog.getByRole("button", { name: "Remove" }).click();
    for (const each of windows) await menu(each).waitFor({ state: "detached" });
  },
);
