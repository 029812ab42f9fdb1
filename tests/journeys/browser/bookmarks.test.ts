/*
 * Two journeys drive the bookmarks through the windows of the desktop app. The first toggles one
 * address from two windows, with the service running and then stopped, and ends by reading the
 * synced rows through a separate sign-in. The second fills the bar with sample bookmarks and goes
 * on to overflow, folders, dragging and renaming. The steps build on each other, since each starts
 * from the tabs and bookmarks that the ones before it left.
 */
import type { Page } from "playwright-core";
import { signIn } from "#platform/service/sync/testing.ts";
import { panelsOf } from "../../helpers/page/panels.ts";
import { emptyThread, send } from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

/**
 * The button changes its name with its state, so the pattern takes both names. Without a value for
 * pressed it matches either state, which lets openInTab wait for the button alone.
 */
const star = (page: Page, pressed?: boolean) =>
  page.getByRole("button", { name: /^(Bookmark this page|Edit bookmark)$/, pressed });

const bookmarksBar = (page: Page) => page.getByRole("toolbar", { name: "Bookmarks bar" });
const bookmarkTitles = (page: Page) => bookmarksBar(page).locator("[data-bookmark-item]");

/**
 * The empty thread is awaited first, so that the shortcut meets a window that is ready. The star
 * at the end shows that the tab can be bookmarked, which toggle needs.
 */
async function openInTab(page: Page, url: string) {
  await emptyThread(page).waitFor();
  await page.keyboard.press("Control+l");
  const address = page.getByRole("textbox", { name: "Address" });
  await address.fill(url);
  await address.press("Enter");
  await star(page).waitFor();
}

journey(
  "a page is bookmarked in all windows at once, and elsewhere when the service is back",
  async ({ ownDesktop: desktop, ownService, expect }) => {
    const email = await desktop.storeAccount();
    const url = `${ownService.url.replace("127.0.0.1", "one.localhost")}/`;
    const first = await desktop.start();
    await openInTab(first, url);
    await first.evaluate(() => window.tovane?.windowOps?.newWindow());
    const pages = await desktop.windows(2);
    // The order of the windows is not relied on: the new one is whichever is not the first.
    const second = pages.find((page) => page !== first) as Page;
    await openInTab(second, url);
    // The key goes to one window, but the star is awaited in both. So each call proves that the
    // change has crossed over, and the next press starts from a settled state.
    const toggle = async (page: Page, isMarked: boolean) => {
      await page.keyboard.press("Control+d");
      for (const each of pages) await star(each, isMarked).waitFor();
    };
    await toggle(first, true);
    // It is the first one, which opens the bar.
    for (const page of pages) await bookmarkTitles(page).first().waitFor();
    // The second window takes back what the first one set, so changes are seen to travel both
    // ways.
    await toggle(second, false);

    // Without the service the two windows must still agree. The bookmark made now can reach the
    // other sign-in only once the service runs again, so the restart comes before the follower.
    await ownService.stop();
    await toggle(first, true);
    await ownService.restart();
    const elsewhere = await signIn(ownService.url, email.replace(/@.*/, ""));
    const follower = await elsewhere.follow({ bookmarks: {} });
    const urls = () => follower.rowsOf("bookmarks").map((bookmark) => bookmark.url);
    await expect.poll(urls).toContain(url);
  },
);

journey(
  "the bar has the bookmarks that fit, and the rest in a menu",
  async ({ desktop, expect }) => {
    await desktop.storeAccount();
    const page = await desktop.start();
    const panels = await panelsOf(page);
    const titles = bookmarkTitles(page);
    // An exact name keeps "Mill 3" from also matching a longer one such as "Mill 30".
    const entry = (name: string) => panels.getByRole("menuitem", { name, exact: true });
    const inBar = (name: string) => bookmarksBar(page).getByRole("button", { name, exact: true });
    const address = page.getByRole("textbox", { name: "Address" });
    await emptyThread(page).waitFor();
    await send(page, "[mock:bookmarks,30]");
    await page.keyboard.press("Control+t");
    await page.keyboard.press("Control+Shift+b");
    await inBar("Work").waitFor();
    await address.press("Tab");
    const focused = page.locator(":focus");
    expect(await focused.evaluate((each) => getComputedStyle(each).outlineStyle)).toBe("solid");

    // Waits for the first entry, since count() does not wait by itself, and for the menu to be
    // gone, so that the next click on the bar opens it afresh.
    const countHidden = async () => {
      await bookmarksBar(page).locator("[data-overflow]").click();
      await panels.getByRole("menuitem").first().waitFor();
      const count = await panels.getByRole("menuitem").count();
      await panels.keyboard.press("Escape");
      await panels.getByRole("menu").waitFor({ state: "detached" });
      return count;
    };
    const shownInNarrow = await titles.count();
    // Nothing may be lost or shown twice between bar and menu: with 6 titles in the bar the menu
    // must hold 25. The wider bar must then show at least 9, and the sum stays 31.
    expect((await countHidden()) + shownInNarrow).toBe(31);
    await page.getByRole("button", { name: "Maximize work area" }).click();
    await expect.poll(() => titles.count()).toBeGreaterThan(shownInNarrow + 2);
    expect((await countHidden()) + (await titles.count())).toBe(31);

    await inBar("Work").click();
    await entry("Inner").hover();
    // Hovering opens a second menu, and the last one is that of the inner folder.
    await panels.getByRole("menu").last().getByText("Timetable 1").click();
    await expect.poll(() => address.inputValue()).toContain("one.localhost");
    await inBar("Mill 3").click({ button: "middle" });
    await expect.poll(() => address.inputValue()).toContain("?page=3");
    await expect.poll(() => page.getByRole("tab", { name: /One$/ }).count()).toBe(2);

    const [first, , , fourth] = await titles.allTextContents();
    // With A, B, C, D in front, dropping A on D must give B, C, D, A: the first title ends at
    // index 3 and the fourth moves up to index 2.
    await titles.first().dragTo(titles.nth(3));
    await expect.poll(async () => (await titles.allTextContents()).indexOf(first ?? "")).toBe(3);
    expect(await titles.nth(2).textContent()).toBe(fourth);

    await inBar("Mill 3").click({ button: "right" });
    await desktop.chooseFromMenu("Edit");
    const name = panels.getByRole("textbox", { name: "Name" });
    const save = panels.getByRole("button", { name: "Save" });
    // A name of blanks alone must not be saved. The dialog is then left by Escape and has to be
    // gone before the menu is used again.
    await name.fill("   ");
    expect(await save.isDisabled()).toBe(true);
    await panels.keyboard.press("Escape");
    await panels.getByRole("dialog").waitFor({ state: "detached" });
    await inBar("Mill 3").click({ button: "right" });
    await desktop.chooseFromMenu("Edit");
    await name.fill(" Old mill ");
    await save.click();
    await inBar("Old mill").waitFor();
  },
);
