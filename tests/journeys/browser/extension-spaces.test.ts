/*
 * Calls the browser API from the options page of an extension, before and after the window changes
 * to another space. The calls name the same tab throughout. Those for bookmarks must be refused
 * after the change, while a reload of the tab still works. One helper runs them all and gives
 * "done" or the message of the error, so a refusal can be compared as text.
 */
import { openSpace, switchSpace } from "../../helpers/page/sidebar.ts";
import { emptyThread, send } from "../../helpers/page/thread-pane.ts";
import { openShelfOptions, siteOn, webPage } from "../../helpers/page/web-pages.ts";
import { journey } from "../journey.ts";

journey(
  "an extension of one space reads and changes nothing of the next",
  async ({ desktop, expect }) => {
    await desktop.storeAccount({ spaces: ["Home", "Work"] });
    const page = await desktop.start();
    await emptyThread(page).waitFor();
    await openSpace(page, "Home").waitFor();
    const one = siteOn(desktop.serviceUrl);
    const open = (url: string) =>
      page.evaluate((url) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url }), url);
    await send(page, "[mock:extensions]");
    await page.getByText("The browser has extensions now.").waitFor();
    await open(`${one}/`);
    const site = await webPage(page, `${one}/`);
    await site.getByRole("heading").first().waitFor();
    const options = await openShelfOptions(page);
    /** Each call names the tab of the site. */
    const call = (name: string) =>
      options.evaluate(
        async ([name = "", url]) => {
          const { chrome } = Object(globalThis);
          // The tab id is looked up by address on each call, so nothing has to be carried over
          // from an earlier one.
          const [{ id: tabId }] = await chrome.tabs.query({ url });
          const calls: Record<string, () => Promise<unknown>> = {
            search: () => chrome.bookmarks.search({ query: "", tabId }),
            create: () => chrome.bookmarks.create({ title: "Left", url, tabId }),
            reload: () => chrome.tabs.reload(tabId),
          };
          return calls[name]?.().then(
            () => "done",
            (error: Error) => error.message,
          );
        },
        [name, `${one}/`],
      );
    // Shows that the search works in its own space. Without this, the refusal below could come
    // from a call that fails everywhere.
    expect(await call("search")).toBe("done");

    await switchSpace(page, "Work");
    for (const name of ["search", "create"]) expect(await call(name)).toContain("another space");
    // The mark lives on the window object and is lost with the document. Its absence shows that
    // the page was really loaded again, beyond the call having resolved.
    await site.evaluate(() => Object.assign(window, { isOld: true }));
    expect(await call("reload")).toBe("done");
    await expect.poll(() => site.evaluate(() => "isOld" in window)).toBe(false);
  },
);
