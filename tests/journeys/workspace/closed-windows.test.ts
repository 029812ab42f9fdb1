/*
 * Takes the desktop program through closing a window, quitting and starting again, then checks
 * what the window holds when Control+Shift+t brings it back. A second window is filled with tabs
 * and pins and closed, which leaves the first one to reopen it from. What comes back depends on
 * the user entered in the window that gets the key, so the journey with two users reopens once for
 * each. A new window is told from the others by leaving out those already known.
 */
import type { Page } from "playwright-core";
import type { DesktopProgram } from "../../helpers/desktop-program.ts";
import { panelsOf } from "../../helpers/page/panels.ts";
import { openBoxes, tabNamed } from "../../helpers/page/tab-strip.ts";
import { emptyThread } from "../../helpers/page/thread-pane.ts";
import { siteOn, webPage } from "../../helpers/page/web-pages.ts";
import { journey } from "../journey.ts";

/**
 * Returns once both windows have shown an empty thread, so callers can act in the new one at once.
 */
async function openSecondWindow(desktop: DesktopProgram): Promise<Page> {
  const first = await desktop.start();
  await emptyThread(first).waitFor();
  await first.evaluate(() => window.tovane?.windowOps?.newWindow());
  const second = (await desktop.windows(2)).find((page) => page !== first) as Page;
  await emptyThread(second).waitFor();
  return second;
}

/**
 * This toggles, so a second call on the same tab would take its pin off again.
 */
const pinActiveTab = (page: Page) =>
  page.evaluate(() => {
    const { tabs } = window.__TOVANE_RUNTIME__?.panes.work ?? {};
    tabs?.togglePin(`${tabs.activeTabId}`);
  });

/** Closes one of two windows, and the program after it. Answers the window that comes back. */
async function closeAndStartAnew(desktop: DesktopProgram, closed: Page): Promise<Page> {
  // The window does not close at once: a panel asks first, and its button is pressed next.
  await closed.evaluate(() => window.tovane?.window?.close?.());
  await (await panelsOf(closed)).getByRole("button", { name: "Close window" }).click();
  await desktop.windows(1);
  await desktop.quit();
  const next = await desktop.start();
  await emptyThread(next).waitFor();
  return next;
}

journey(
  "a closed window opens again after the next start, with its pins and the last words that were typed in its pages",
  async ({ desktop, expect }) => {
    const url = `${siteOn(desktop.serviceUrl)}/form`;
    await desktop.storeAccount();
    const second = await openSecondWindow(desktop);
    await second.evaluate((address) => {
      return window.__TOVANE_RUNTIME__?.browser.openUrl({ url: address });
    }, url);
    await tabNamed(second, "Guest book – One").waitFor();
    await pinActiveTab(second);
    const form = await webPage(second, url);
    // The command inserts at the caret of the focused field and fires input events as typing does,
    // so the three calls add up to "Anna Maria Berg".
    const type = (text: string) =>
      form.getByLabel("Name").evaluate((field: HTMLElement, words) => {
        field.focus();
        document.execCommand("insertText", false, words);
      }, text);
    await type("Anna");
    // Who is quick types before the client has all its code.
    await second.evaluate(() => location.reload()).catch(() => {});
    // The form is a page apart from the client's own, so the same handle still types into it while
    // the client reloads.
    await type(" Maria");
    // A call that falls into the reload rejects, which counts as not loaded yet and lets the poll
    // go on.
    const hasAllCode = () =>
      second.evaluate(() => Boolean(window.__TOVANE_RUNTIME__?.tabs.lifecycle)).catch(() => false);
    await expect.poll(hasAllCode).toBe(true);
    await type(" Berg");
    const next = await closeAndStartAnew(desktop, second);
    await next.keyboard.press("Control+Shift+t");
    const again = (await desktop.windows(2)).find((page) => page !== next) as Page;
    await tabNamed(again, "Guest book – One").waitFor();
    // The restored page is looked up anew at each try, as its field may get its text after the tab
    // shows.
    await expect
      .poll(async () => (await webPage(again, url)).getByLabel("Name").inputValue())
      .toBe("Anna Maria Berg");
    const pins = again.evaluate(
      () => window.__TOVANE_RUNTIME__?.panes.work.tabs.pinnedItems.length,
    );
    expect(await pins).toBe(1);
  },
);

/** By "Switch account". */
const enter = (page: Page, email: string, spaceName: string) =>
  page.evaluate(
    async ([email, spaceName]) => {
      const { accounts, session } = window.__TOVANE_RUNTIME__ ?? {};
      // An unknown email ends as an empty id and an unknown space as undefined. The lookup itself
      // raises no error, so a misspelt name shows up later.
      const account = accounts?.accounts.find((each) => each.email === email);
      const space = account?.spaces?.find(({ name }) => name === spaceName);
      return session?.enter(account?.id ?? "", { spaceId: space?.id });
    },
    [email, spaceName] as const,
  );

/**
 * The known pages are read before the key is pressed, and one more than their number is asked for.
 * With two windows open that is three, and the one not known before is returned.
 */
async function reopen(desktop: DesktopProgram, from: Page): Promise<Page> {
  const known = desktop.pages;
  // The shell is asked for them once the panes of the user are there.
  await from.waitForFunction(() => {
    const { panes, recentlyClosed } = window.__TOVANE_RUNTIME__ ?? {};
    // Before the runtime exists, both scopes are undefined and therefore equal. The missing or
    // zero count of entries is what keeps the wait going then.
    return panes?.openScope === panes?.scopeKey && recentlyClosed?.entries.length;
  });
  await from.keyboard.press("Control+Shift+t");
  const pages = await desktop.windows(known.length + 1);
  return pages.find((page) => !known.includes(page)) as Page;
}

journey(
  "a window that two users have worked in comes back to each, with the tabs of a space out of view",
  async ({ desktop, expect }) => {
    const anna = await desktop.storeAccount({ spaces: ["Home", "Work"] });
    await emptyThread(await desktop.start()).waitFor();
    await desktop.quit();
    const ben = await desktop.storeAccount();
    const second = await openSecondWindow(desktop);
    await enter(second, anna, "Work");
    await openBoxes(second, 3);
    await pinActiveTab(second);
    // Anna leaves from "Home", so her three boxes and the pin in "Work" are out of view when the
    // window closes. Ben then opens a single box in the same window.
    await enter(second, anna, "Home");
    await enter(second, ben, "Home");
    await openBoxes(second, 1);
    // The shell hears of it a moment later.
    await second.waitForTimeout(500);
    const next = await closeAndStartAnew(desktop, second);
    const annas = await reopen(desktop, next);
    await emptyThread(annas).waitFor();
    await enter(annas, anna, "Work");
    // It shows by itself if that space is the first one whose panes the window has opened.
    await annas.evaluate(() => window.__TOVANE_RUNTIME__?.panes.setWorkVisible(true));
    await tabNamed(annas, "Box 3").waitFor();
    const pins = () =>
      annas.evaluate(() => window.__TOVANE_RUNTIME__?.panes.work.tabs.pinnedItems.length);
    expect(await pins()).toBe(1);

    // The first window has to change to Ben before the key is pressed again, so that his view of
    // the closed window returns.
    await enter(next, ben, "Home");
    const bens = await reopen(desktop, next);
    await tabNamed(bens, "Box 1").waitFor();
    // One tab here and three in Anna's window show that neither user's tabs have reached the
    // other.
    expect(await bens.getByRole("tab").count()).toBe(1);
    expect(await annas.getByRole("tab").count()).toBe(3);
  },
);
