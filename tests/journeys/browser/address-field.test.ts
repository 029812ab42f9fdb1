/*
 * Tests the desktop browser's address field, from the rows it proposes to what remains stored of
 * an address. The field is in the client's page and the rows in a separate panels page, so the
 * first test works with both. Where the focus may be with the website, keys go through
 * `DesktopKeyboard` instead of the page. The second test runs a small site that asks for a
 * password, then searches the client's tables and `localStorage` for it.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import type { Page } from "playwright-core";
import { ask } from "#platform/service/test-requests.ts";
import { DesktopKeyboard } from "../../helpers/desktop-keyboard.ts";
import { panelsOf } from "../../helpers/page/panels.ts";
import { tabNamed } from "../../helpers/page/tab-strip.ts";
import { emptyThread } from "../../helpers/page/thread-pane.ts";
import { siteOn } from "../../helpers/page/web-pages.ts";
import { journey } from "../journey.ts";

const fetchedCode = (page: Page) =>
  page.evaluate(() =>
    performance
      .getEntriesByType("resource")
      .filter(({ name }) => /suggestion-sources|sum-worker/.test(name)),
  );

journey(
  "the address field proposes visited pages, searches of others and the result of a sum",
  async ({ ownDesktop: desktop, ownService, expect }) => {
    await desktop.storeAccount();
    const page = await desktop.start();
    await emptyThread(page).waitFor();
    const url = siteOn(ownService.url).replace("one", "two");
    await page.evaluate((url) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url }), url);
    await tabNamed(page, "Welcome – Two").waitFor();
    // Nothing has been typed yet, so the code for suggestions and sums must not have been fetched.
    expect(await fetchedCode(page)).toEqual([]);

    const panels = await panelsOf(page);
    const rows = panels.getByRole("option");
    const chosen = panels.getByRole("option", { selected: true });
    const field = page.getByRole("textbox", { name: "Address" });
    // Goes key by key after clearing, so the field has to propose something for each text on the
    // way and settle on the last.
    const type = async (text: string) => {
      await field.fill("");
      await field.pressSequentially(text);
    };
    await type("tw");
    await expect.poll(() => rows.allTextContents()).toContain("tw near me");
    // The visited page is chosen ahead of the search suggestions that come for the same two
    // letters.
    await expect.poll(() => chosen.textContent()).toContain("Welcome – Two");
    await page.getByRole("status").getByText("Welcome – Two").waitFor();

    await type("2+2");
    // The result takes the second row, the value first and then the sum as typed.
    await expect.poll(() => rows.nth(1).textContent()).toBe("4 - 2+2");
    expect(await chosen.textContent()).toContain("2+2");
    // A sum over a range of a hundred million numbers keeps the calculation busy. It is left
    // unanswered, and the small sum typed next must still get its 15.
    await type("sum(1:1e8)");
    await type("3*5");
    await expect.poll(() => rows.nth(1).textContent()).toBe("15 - 3*5");
    await rows.nth(1).click();
    await panels.getByText("Copied 15").waitFor();
    await rows.first().waitFor({ state: "detached" });
    const keyboard = await DesktopKeyboard.of(desktop);
    const enterField = async () => {
      await keyboard.press("Control+l");
      await expect.poll(() => page.evaluate(() => document.hasFocus())).toBe(true);
    };
    // The clipboard can be read only by a document that has the focus, so the client needs the
    // keyboard before `readText`.
    await enterField();
    expect(await page.evaluate(() => navigator.clipboard.readText())).toBe("15");

    await type("two");
    await rows.getByText("two near me").click();
    await tabNamed(page, "two near me – Search").waitFor();

    // From here on the source of suggestions fails, and the field has to manage with the typed
    // text alone.
    await ask(ownService.url, "POST /dev/faults", {
      method: "GET",
      path: "/complete/search",
      status: 503,
    });
    // Whoever writes on while a page is coming keeps the keyboard.
    await enterField();
    // The delay of a second leaves time to write on before the page arrives.
    await field.fill(`${url}/slow?ms=1000`);
    await keyboard.press("Enter");
    // For the page, though the client has a use for it elsewhere.
    await page.keyboard.press("?");
    await keyboard.press("Control+l");
    await keyboard.type("two w");
    await tabNamed(page, "The slow road – Two").waitFor();
    // The slow page is there by now, yet the field must keep "two w" and not show the new address.
    // The failing source adds no rows, so the typed text stands alone, and Enter searches for it.
    await expect.poll(() => rows.allTextContents()).toEqual(["two w"]);
    await keyboard.press("Enter");
    await tabNamed(page, "two w – Search").waitFor();

    await keyboard.press("Control+l");
    await expect.poll(() => field.inputValue()).toMatch(/^http/);
    // Moves the tab from the program's side, so the address changes while the field has the
    // keyboard and its text is selected.
    await page.evaluate((url) => {
      const { browser, panes } = window.__TOVANE_RUNTIME__ ?? {};
      const [tab] = panes?.work.tabs.tabsOfType("browser") ?? [];
      if (tab) void browser?.navigateView(tab.browserTabId, url);
    }, url);
    await tabNamed(page, "Welcome – Two").waitFor();
    // All of the address is selected still, though it is another by now.
    await keyboard.type("three");
    await expect.poll(() => field.inputValue()).toBe("three");
    keyboard.close();
  },
);

journey(
  "a password in an address leads in, and is kept nowhere",
  async ({ desktop, expect, onTestFinished }) => {
    // Basic login sends name and password, joined by a colon, as base64. The site compares the
    // whole header with this value.
    const login = `Basic ${btoa("ada:secret-7")}`;
    const site = createServer(({ headers }, response) => {
      const isLetIn = headers.authorization === login;
      const fields = { "Content-Type": "text/html", "WWW-Authenticate": 'Basic realm="Site"' };
      response.writeHead(isLetIn ? 200 : 401, fields);
      // Without a title it goes by its address, and that of the icon follows from it.
      response.end(isLetIn ? `<link rel="icon" href="icon.png"><h1>Welcome, Ada</h1>` : "");
    });
    onTestFinished(() => void site.close());
    // Port 0 lets the system pick a free one, which is known once the server listens.
    await once(site.listen(0, "127.0.0.1"), "listening");
    const host = `127.0.0.1:${(site.address() as AddressInfo).port}`;

    await desktop.storeAccount();
    const page = await desktop.start();
    await emptyThread(page).waitFor();
    await page.evaluate(() => window.__TOVANE_RUNTIME__?.browser.openUrl({ url: "about:blank" }));
    const field = page.getByRole("textbox", { name: "Address" });
    await field.fill(`ada:secret-7@${host}/in`);
    await field.press("Enter");
    // A table's name can't be a bound value in SQL, so it is put into the text. The callers pass
    // the two fixed names below.
    const rowsOf = (table: string) =>
      page.evaluate(async (table) => {
        const rows = await window.__TOVANE_RUNTIME__?.db.getAll(`SELECT * FROM ${table}`);
        return JSON.stringify(rows);
      }, table);
    for (const table of ["browser_tabs", "browser_history_urls"]) {
      // The row must have arrived before its absence of a password means anything, as an empty
      // table would pass too. The address is stored with its scheme and host but without the login
      // typed in front.
      await expect.poll(() => rowsOf(table)).toContain(`"http://${host}/in"`);
      await expect.poll(() => rowsOf(table)).toContain("icon.png");
      expect(await rowsOf(table)).not.toContain("secret-7");
    }
    expect(await page.evaluate(() => JSON.stringify(localStorage))).not.toContain("secret-7");
  },
);
