import { once } from "node:events";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { DesktopKeyboard } from "../../helpers/desktop-keyboard.ts";
import { panelsOf } from "../../helpers/page/panels.ts";
import { button, emptyThread, messageBox } from "../../helpers/page/thread-pane.ts";
import { openAddresses, siteOn } from "../../helpers/page/web-pages.ts";
import { journey } from "../journey.ts";

journey(
  "who writes in a web page goes on there after a press on a button, a key or a tab that has closed",
  async ({ desktop, expect }) => {
    await desktop.storeAccount();
    const page = await desktop.start();
    await emptyThread(page).waitFor();
    await messageBox(page).click();
    const url = `${siteOn(desktop.serviceUrl)}/form`;
    await page.evaluate((url) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url }), url);
    const view = await desktop.view();
    const field = view.getByRole("textbox").first();
    const keyboard = await DesktopKeyboard.of(desktop);
    const clientHasKeyboard = () => page.evaluate(() => document.hasFocus());
    let written = "";
    const writeOn = async (word: string) => {
      await keyboard.type(word);
      written += word;
      await expect.poll(() => field.inputValue()).toBe(written);
    };
    await field.click();
    await expect.poll(clientHasKeyboard).toBe(false);
    await writeOn("one");

    await button(page, "Home").click();
    await expect.poll(clientHasKeyboard).toBe(true);
    await writeOn("two");
    // The chat comes back beside the page.
    for (const word of ["three", "four"]) {
      await keyboard.press("Control+Shift+Enter");
      await writeOn(word);
    }
    await keyboard.press("Control+t");
    await expect.poll(() => openAddresses(page)).toHaveLength(2);
    await keyboard.press("Control+w");
    await writeOn("five");
    await keyboard.press("Control+l");
    await keyboard.type("nowhere");
    await keyboard.press("Escape");
    await writeOn("six");

    // What lies above the page has no use for the keyboard.
    await messageBox(page).click();
    await page.evaluate(() => window.__TOVANE_RUNTIME__?.toast.error("No room"));
    await (await panelsOf(page)).getByText("No room").click();
    await writeOn("seven");

    // What has been chosen in a menu may not be there yet.
    await button(page, "Bookmark this page").click();
    for (const [key, word] of [
      ["Escape", "eight"],
      ["Enter", "nine"],
    ] as const) {
      await button(page, "Guest book – One").click({ button: "right" });
      await desktop.chooseFromMenu("Edit");
      await keyboard.type("name");
      const name = (await panelsOf(page)).getByRole("dialog").getByRole("textbox").first();
      await expect.poll(() => name.inputValue()).toBe("name");
      await keyboard.press(key);
      await writeOn(word);
    }

    // No tab opens behind a dialog.
    const asking = page.evaluate(() =>
      window.__TOVANE_RUNTIME__?.confirm({ title: "Sure?", description: "", confirmLabel: "Yes" }),
    );
    const dialog = (await panelsOf(page)).getByRole("dialog");
    await dialog.waitFor();
    await keyboard.press("Control+t");
    await keyboard.press("Escape");
    expect(await asking).toBe(false);
    expect(await openAddresses(page)).toEqual([url]);

    // Nothing can be written in an empty page.
    await keyboard.press("Control+t");
    await keyboard.type("many");
    await keyboard.press("Escape");
    await keyboard.type(" words");
    await keyboard.press("Enter");
    await expect.poll(() => openAddresses(page)).toContainEqual(expect.stringContaining("words"));
    expect((await messageBox(page).innerText()).trim()).toBe("");
    keyboard.close();
  },
);

journey(
  "who writes in a web page goes on there while the client around it loads anew",
  async ({ desktop, expect }) => {
    await desktop.storeAccount();
    const page = await desktop.start();
    await emptyThread(page).waitFor();
    const url = `${siteOn(desktop.serviceUrl)}/form`;
    await page.evaluate((url) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url }), url);
    const field = (await desktop.view()).getByRole("textbox").first();
    await field.click();
    const keyboard = await DesktopKeyboard.of(desktop);
    await page.evaluate(() => void setTimeout(() => location.reload()));
    const words = "the first words and those that come once the page is there again";
    for (const letter of words) {
      await keyboard.type(letter);
      await page.waitForTimeout(30);
    }
    await expect.poll(() => field.inputValue()).toBe(words);
    await emptyThread(page).waitFor();
    expect((await messageBox(page).innerText()).trim()).toBe("");
    // Its keys act on the tab as before.
    await keyboard.press("Control+w");
    await expect.poll(() => openAddresses(page)).toEqual([]);
    keyboard.close();
  },
);

journey(
  "who presses a page that has only just been opened writes there once it has come",
  async ({ desktop, expect, onTestFinished }) => {
    const site = createServer();
    const asked = once(site, "request");
    onTestFinished(() => void site.close());
    await once(site.listen(0, "127.0.0.1"), "listening");
    const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;

    await desktop.storeAccount();
    const page = await desktop.start();
    await emptyThread(page).waitFor();
    await messageBox(page).click();
    await page.evaluate((url) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url }), url);
    const response: ServerResponse = (await asked)[1];
    await page.locator("[data-page-place]").click();
    const keyboard = await DesktopKeyboard.of(desktop);
    await keyboard.type("word");
    // Many pages lead into a field only after a while.
    const script = "setTimeout(() => document.querySelector('textarea').focus(), 500)";
    response.writeHead(200, { "Content-Type": "text/html" });
    response.end(`<textarea></textarea><script>${script}</script>`);
    const field = (await desktop.view()).getByRole("textbox");
    await expect.poll(() => field.inputValue()).toBe("word");
    expect((await messageBox(page).innerText()).trim()).toBe("");
    keyboard.close();
  },
);
