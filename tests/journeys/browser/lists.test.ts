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

journey(
  "the lists of files and of blocked ads say what becomes of each",
  async ({ ownDesktop: desktop, ownService, expect }) => {
    await desktop.storeAccount();
    const page = await desktop.start();
    await emptyThread(page).waitFor();
    const site = siteOn(ownService.url);
    await page.evaluate((url) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url }), site);
    const view = await desktop.view();
    await view.getByRole("link", { name: "The bus timetable" }).click();
    await view.evaluate(() => {
      location.href = "/files/big.bin?mb=5&seconds=600";
    });
    await chooseFromPageMenu(desktop, page, "Downloads");
    const downloads = page.getByRole("region", { name: "Downloads" });
    const running = downloads.getByRole("group", { name: "big.bin" });
    await running.getByText(/^\d+% — .+ \/ 5\.0 MB$/).waitFor();
    await running.getByRole("button", { name: "Cancel" }).click();
    await running.getByText("Cancelled").waitFor();

    await downloads.getByPlaceholder("Search downloads…").fill("SMALL");
    await expect.poll(() => downloads.getByRole("group").count()).toBe(1);
    const panels = await panelsOf(page);
    const saveToSpace = downloads.getByRole("button", { name: "Save to space" });
    await saveToSpace.click();
    await panels.getByRole("dialog").getByRole("button", { name: "Save", exact: true }).click();
    await saveToSpace.waitFor({ state: "detached" });

    await view.goto(`${site}/ads`);
    await page.evaluate(() =>
      window.__TOVANE_RUNTIME__?.panes.navigation.openResource({
        config: { type: "browser-adblock" },
      }),
    );
    const ads = page.getByRole("region", { name: "Ad blocker" });
    await ads.getByText(/ · \d+ blocked$/).waitFor();
    await ads.getByRole("button", { name: "Allow" }).click();
    await ads.getByRole("heading", { name: "Allowed sites (1)" }).waitFor();
    await ads.getByRole("button", { name: "Block again" }).click();
    await ads.getByText("No allowed sites.").waitFor();
  },
);
