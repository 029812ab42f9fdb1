import type { Page } from "playwright-core";
import { signIn } from "#platform/service/sync/testing.ts";
import { emptyThread } from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

const star = (page: Page, pressed?: boolean) =>
  page.getByRole("button", { name: /^(Bookmark this page|Edit bookmark)$/, pressed });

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
    const second = pages.find((page) => page !== first) as Page;
    await openInTab(second, url);
    const toggle = async (page: Page, isMarked: boolean) => {
      await page.keyboard.press("Control+d");
      for (const each of pages) await star(each, isMarked).waitFor();
    };
    await toggle(first, true);
    await toggle(second, false);

    await ownService.stop();
    await toggle(first, true);
    await ownService.restart();
    const elsewhere = await signIn(ownService.url, email.replace(/@.*/, ""));
    const follower = await elsewhere.follow({ bookmarks: {} });
    const urls = () => follower.rowsOf("bookmarks").map((bookmark) => bookmark.url);
    await expect.poll(urls).toContain(url);
  },
);
