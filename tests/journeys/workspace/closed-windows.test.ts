import type { Page } from "playwright-core";
import { panelsOf } from "../../helpers/page/panels.ts";
import { tabNamed } from "../../helpers/page/tab-strip.ts";
import { emptyThread } from "../../helpers/page/thread-pane.ts";
import { siteOn, webPage } from "../../helpers/page/web-pages.ts";
import { journey } from "../journey.ts";

journey(
  "a closed window opens again after the next start, with its pins and the last words that were typed in its pages",
  async ({ desktop, expect }) => {
    const url = `${siteOn(desktop.serviceUrl)}/form`;
    await desktop.storeAccount();
    const first = await desktop.start();
    await emptyThread(first).waitFor();
    await first.evaluate(() => window.tovane?.windowOps?.newWindow());
    const second = (await desktop.windows(2)).find((page) => page !== first) as Page;
    await emptyThread(second).waitFor();
    await second.evaluate((address) => {
      return window.__TOVANE_RUNTIME__?.browser.openUrl({ url: address });
    }, url);
    await tabNamed(second, "Guest book – One").waitFor();
    await second.evaluate(() => {
      const { tabs } = window.__TOVANE_RUNTIME__?.panes.work ?? {};
      tabs?.togglePin(`${tabs.activeTabId}`);
    });
    const form = await webPage(second, url);
    const type = (text: string) =>
      form.getByLabel("Name").evaluate((field: HTMLElement, words) => {
        field.focus();
        document.execCommand("insertText", false, words);
      }, text);
    await type("Anna");
    // Who is quick types before the client has all its code.
    await second.evaluate(() => location.reload()).catch(() => {});
    await type(" Maria");
    const hasAllCode = () =>
      second.evaluate(() => Boolean(window.__TOVANE_RUNTIME__?.tabs.lifecycle)).catch(() => false);
    await expect.poll(hasAllCode).toBe(true);
    await type(" Berg");
    await second.evaluate(() => window.tovane?.window?.close?.());
    await (await panelsOf(second)).getByRole("button", { name: "Close window" }).click();
    await desktop.windows(1);

    await desktop.quit();
    const next = await desktop.start();
    await emptyThread(next).waitFor();
    await next.keyboard.press("Control+Shift+t");
    const again = (await desktop.windows(2)).find((page) => page !== next) as Page;
    await tabNamed(again, "Guest book – One").waitFor();
    await expect
      .poll(async () => (await webPage(again, url)).getByLabel("Name").inputValue())
      .toBe("Anna Maria Berg");
    const pins = again.evaluate(
      () => window.__TOVANE_RUNTIME__?.panes.work.tabs.pinnedItems.length,
    );
    expect(await pins).toBe(1);
  },
);
