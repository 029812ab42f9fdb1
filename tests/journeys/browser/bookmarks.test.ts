import type { Page } from "playwright-core";
import type { DesktopProgram } from "../../helpers/desktop-program.ts";
import { emptyThread } from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

const star = (page: Page, pressed?: boolean) =>
  page.getByRole("button", { name: "Bookmark this page", pressed });

/** Types the address of a sample page into a new tab. */
async function openSamplePage(desktop: DesktopProgram, page: Page) {
  await emptyThread(page).waitFor();
  await page.keyboard.press("Control+l");
  const address = page.getByRole("textbox", { name: "Address" });
  await address.fill(desktop.serviceUrl.replace("http://127.0.0.1", "one.localhost"));
  await address.press("Enter");
  await star(page).waitFor();
}

journey(
  "a page is marked as a bookmark in all windows at once, and unmarked again",
  async ({ desktop }) => {
    await desktop.storeAccount();
    const first = await desktop.start();
    await openSamplePage(desktop, first);
    await first.evaluate(() => window.tovane?.windowOps?.newWindow());
    const pages = await desktop.windows(2);
    const second = pages.find((page) => page !== first) as Page;
    await openSamplePage(desktop, second);
    for (const [page, isMarked] of [
      [first, true],
      [second, false],
    ] as const) {
      await page.keyboard.press("Control+d");
      for (const each of pages) await star(each, isMarked).waitFor();
    }
  },
);
