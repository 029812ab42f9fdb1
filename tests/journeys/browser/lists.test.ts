import type { Page } from "playwright-core";
import type { DesktopProgram } from "../../helpers/desktop-program.ts";
import { panelsOf } from "../../helpers/page/panels.ts";
import { tabNamed } from "../../helpers/page/tab-strip.ts";
import { emptyThread } from "../../helpers/page/thread-pane.ts";
import { siteOn } from "../../helpers/page/web-pages.ts";
import { journey } from "../journey.ts";

async function chooseFromPageMenu(desktop: DesktopProgram, page: Page, entry: string) {
  await page.getByRole("button", { name: "Menu", exact: true }).click();
  await desktop.chooseFromMenu(entry);
}

journey(
  "visited pages are found, selected and removed in the history",
  async ({ ownDesktop: desktop, ownService, expect }) => {
    await desktop.storeAccount();
    const page = await desktop.start();
    await emptyThread(page).waitFor();
    const site = siteOn(ownService.url);
    const open = (url: string) =>
      page.evaluate((url) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url }), url);
    for (const [path, title] of [
      ["/", "Welcome – One"],
      ["/form", "Guest book – One"],
      ["/long", "Our history – One"],
    ] as const) {
      await open(site + path);
      await tabNamed(page, title).waitFor();
    }
    await chooseFromPageMenu(desktop, page, "History");

    const history = page.getByRole("region", { name: "History" });
    const rows = history.getByRole("group");
    const selected = history.getByRole("button", { name: /^Select /, pressed: true });
    await expect.poll(() => rows.count()).toBe(3);
    await history.getByRole("heading", { name: "Today" }).waitFor();
    await page.keyboard.type("one");
    await rows.first().click();
    await rows.last().click({ modifiers: ["Shift"] });
    await expect.poll(() => selected.count()).toBe(3);
    const search = history.getByPlaceholder("Search history…");
    await search.focus();
    await page.keyboard.press("Escape");
    await expect.poll(() => selected.count()).toBe(0);
    expect(await search.inputValue()).toBe("one");
    await page.keyboard.press("Escape");
    expect(await search.inputValue()).toBe("");

    await search.fill("guest");
    await expect.poll(() => rows.count()).toBe(1);
    await rows.click();
    await history.getByRole("button", { name: "Delete" }).click();
    const panels = await panelsOf(page);
    await panels.getByText("1 item removed").waitFor();
    await history.getByText("No results found.").waitFor();
    await search.fill("");
    await expect.poll(() => rows.count()).toBe(2);
  },
);
