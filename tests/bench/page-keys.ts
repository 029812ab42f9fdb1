import { DesktopKeyboard } from "../helpers/desktop-keyboard.ts";
import { DesktopProgram } from "../helpers/desktop-program.ts";
import { emptyThread } from "../helpers/page/thread-pane.ts";
import { siteOn, webPage } from "../helpers/page/web-pages.ts";
import type { ServiceProcess } from "../helpers/service-process.ts";
import type { Figure } from "./bench.ts";
import { chromiumTraffic } from "./meters/chromium-traffic.ts";

const openTabs = 30;
const letters = 1000;

/** What the program hears of keys that are for a web page, and does when another comes to the front. */
export async function measurePageKeys({ url, data }: ServiceProcess): Promise<Figure[]> {
  const program = new DesktopProgram(url, data);
  const traffic = chromiumTraffic(program);
  try {
    await program.storeAccount();
    const page = await program.start();
    await emptyThread(page).waitFor();
    const addresses = Array.from({ length: openTabs }, (_, tab) => `${siteOn(url)}/form?${tab}`);
    for (const address of addresses) {
      await page.evaluate((url) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url }), address);
      await webPage(page, address);
    }

    const last = await webPage(page, addresses.at(-1) ?? "");
    const field = last.getByRole("textbox").first();
    await field.click();
    const keyboard = await DesktopKeyboard.of(program);
    const typing = await traffic.during(() => keyboard.type("word ".repeat(letters / 5)));
    keyboard.close();
    if ((await field.inputValue()).length < letters) throw new Error("Not typed");

    const show = (at: number) =>
      page.evaluate((at) => {
        const { tabs } = window.__TOVANE_RUNTIME__?.panes.work ?? {};
        const other = tabs?.tabsOfType("browser").at(at);
        if (other) tabs?.setActiveTab(other.id);
      }, at);
    // The first change also has a page rest that was one too many. Those before it would load anew.
    await show(-2);
    const change = await traffic.during(() => show(-1));
    if (change.sent === 0) throw new Error("No other page has come");
    return [
      {
        name: `Messages to the shell for ${letters} letters in a web page`,
        value: typing.keys,
        limit: 0,
      },
      {
        // Both pages are placed, and muted or heard, and the client gets an answer for each. The one that comes gets the
        // keyboard, and hears in two steps that the pointer is above it.
        name: `Calls to Chromium for a change between two of ${openTabs} web pages`,
        value: change.sent - change.delivered,
        limit: 9,
      },
    ];
  } finally {
    await program.remove();
  }
}
