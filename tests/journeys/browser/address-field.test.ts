import type { Page } from "playwright-core";
import { ask } from "#platform/service/test-requests.ts";
import { tabNamed } from "../../helpers/page/tab-strip.ts";
import { emptyThread } from "../../helpers/page/thread-pane.ts";
import { siteOn } from "../../helpers/page/web-pages.ts";
import { journey } from "../journey.ts";

/** What the shown tab proposes for the typed text. */
const proposed = (page: Page) =>
  page.evaluate(() => {
    const panes = window.__TOVANE_RUNTIME__?.panes.all ?? [];
    const [tab] = panes.flatMap(({ tabs }) => tabs.tabsOfType("browser"));
    tab?.beginSuggestions();
    return tab?.unifiedSuggestions.map(({ kind, label }) => `${kind} ${label}`) ?? [];
  });

journey(
  "the address field proposes visited pages, searches of others and the result of a sum",
  async ({ ownDesktop: desktop, ownService, expect }) => {
    await desktop.storeAccount();
    const page = await desktop.start();
    await emptyThread(page).waitFor();
    const fetched = () =>
      page.evaluate(() =>
        performance
          .getEntriesByType("resource")
          .filter(({ name }) => /suggestion-sources|sum-worker/.test(name)),
      );
    const url = siteOn(ownService.url).replace("one", "two");
    await page.evaluate((url) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url }), url);
    await tabNamed(page, "Welcome – Two").waitFor();
    expect(await fetched()).toEqual([]);

    const field = page.getByRole("textbox", { name: "Address" });
    const type = async (text: string) => {
      await field.fill("");
      await field.pressSequentially(text);
    };
    await type("tw");
    await expect.poll(() => proposed(page)).toContain("search tw near me");
    await expect.poll(async () => (await proposed(page))[0]).toBe("history Welcome – Two");

    await type("2+2");
    await expect.poll(() => proposed(page)).toContain("answer 4");
    await type("sum(1:1e8)");
    await type("3*5");
    await expect.poll(() => proposed(page)).toContain("answer 15");

    await ask(ownService.url, "POST /dev/faults", {
      method: "GET",
      path: "/complete/search",
      status: 503,
    });
    await type("two w");
    await expect.poll(() => proposed(page)).toEqual(["search two w"]);
    await field.press("Enter");
    await tabNamed(page, "two w – Search").waitFor();
  },
);
