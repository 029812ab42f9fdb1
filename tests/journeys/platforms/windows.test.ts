/*
 * Opens several windows of the desktop program, records what each one shows, and compares that
 * with what comes back after a quit, a kill or a closed window. A snapshot of a window holds its
 * id, width, user, space and tabs, so equality covers all of these at once. Snapshots are taken
 * only after the awaited tabs are there, since the tab titles are read without waiting. Windows
 * are told apart by comparing the current pages with those known before.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { ask } from "#platform/service/test-requests.ts";
import { panelsOf } from "../../helpers/page/panels.ts";
import { openBoxes, tabNamed } from "../../helpers/page/tab-strip.ts";
import { button, emptyThread } from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

/** What a user knows a window by. */
const readWindow = async (page: Page) => ({
  ...(await page.evaluate(() => ({
    id: window.tovane?.window?.id,
    width: innerWidth,
    user: window.__TOVANE_RUNTIME__?.session.user?.id,
    space: window.__TOVANE_RUNTIME__?.space.currentSpace?.name,
  }))),
  tabs: await page.getByRole("tab", { name: /^Box/ }).allTextContents(),
});

/**
 * The question is looked up in the page that panelsOf gives, which need not be the window's own.
 */
const asked = async (page: Page) =>
  (await panelsOf(page)).getByRole("dialog", { name: "Quit Tovane?" });

journey(
  "all windows return with their tabs and accounts, also after the program was killed",
  async ({ desktop, expect }) => {
    await desktop.storeAccount();
    const only = await desktop.start();
    await emptyThread(only).waitFor();
    await openBoxes(only, 2);
    await desktop.quit();

    // Adds a second account while the program is not running; it is the second entry of the list
    // read below.
    await desktop.storeAccount();
    const first = await desktop.start();
    await tabNamed(first, "Box 2").waitFor();
    const userId = await first.evaluate(async () => {
      const { accounts, window: own } = window.tovane ?? {};
      const [, newcomer] = (await accounts?.list()) ?? [];
      // The new window is opened for the newcomer, so the two windows belong to different
      // accounts.
      await own?.create?.({ userId: newcomer?.id } as never);
      return newcomer?.id ?? "";
    });
    const second = (await desktop.windows(2)).find((page) => page !== first) as Page;
    await emptyThread(second).waitFor();
    await openBoxes(second, 3);
    await second.evaluate(() => window.tovane?.window?.toggleMaximize?.());
    // The width is part of the snapshot, so the maximizing has to take effect before it is read.
    await expect.poll(() => second.evaluate(() => innerWidth)).toBeGreaterThan(1800);
    const before = [await readWindow(first), await readWindow(second)];
    expect(before[1]).toMatchObject({ user: userId, tabs: ["Box 1", "Box 2", "Box 3"] });
    const list = join(desktop.userData, "global/window-sessions.json");
    // A kill leaves no time to save on the way out, so the state must already be in the file.
    await expect.poll(() => readFileSync(list, "utf8")).toContain('"isMaximized": true');
    await desktop.kill();

    desktop.launch();
    const pages = await desktop.windows(2);
    // "Box 2" exists in both windows, one having two tabs and the other three, so one wait serves
    // for both.
    await Promise.all(pages.map((page) => tabNamed(page, "Box 2").waitFor()));
    const after = await Promise.all(pages.map(readWindow));
    // The windows may return in any order, hence the comparison without regard to position.
    expect(after).toEqual(expect.arrayContaining(before));
  },
);

journey(
  "a closed window opens again in its space, once, and the program asks before it quits",
  async ({ desktop, expect }) => {
    const email = await desktop.storeAccount();
    await ask(desktop.serviceUrl, "POST /dev/spaces", { email, name: "Work" });
    const first = await desktop.start();
    await emptyThread(first).waitFor();
    // The count is the total number of windows to wait for; the new one is the page that was not
    // known before.
    const openAnother = async (count: number) => {
      const known = desktop.pages;
      await first.evaluate(() => window.tovane?.windowOps?.newWindow());
      const page = (await desktop.windows(count)).find((page) => !known.includes(page)) as Page;
      await emptyThread(page).waitFor();
      return page;
    };
    const enter = (page: Page, name: string) =>
      page.evaluate(async (name) => {
        // The space is found by its name, and a name without a match would set null, so the spaces
        // must be loaded first.
        const { space } = window.__TOVANE_RUNTIME__ ?? {};
        await space?.setCurrentSpace(space.spaces.find((each) => each.name === name)?.id ?? null);
      }, name);

    const second = await openAnother(2);
    await expect
      .poll(() => second.evaluate(() => window.__TOVANE_RUNTIME__?.space.spaces.length))
      .toBe(2);
    await enter(second, "Work");
    await openBoxes(second, 3);
    const closed = await readWindow(second);
    // The first window moves to another space, so "Work" in the reopened window can't be taken
    // over from this one.
    await enter(first, "Home");
    await button(second, "Close window").click();
    const question = await asked(second);
    await question.getByText("All 2 windows will close").waitFor();
    // Escape must only dismiss the question: the same window is asked to close again right after.
    await question.press("Escape");
    await question.waitFor({ state: "detached" });
    await button(second, "Close window").click();
    // The wait for the closing starts along with the click, as the page may be gone before the
    // click returns.
    await Promise.all([
      second.waitForEvent("close"),
      question.getByRole("button", { name: "Close window" }).click(),
    ]);

    const third = await openAnother(2);
    // Two windows ask for the closed one at the same moment, yet it may return once: two open
    // windows become three.
    await Promise.all([first, third].map((page) => page.keyboard.press("Control+Shift+T")));
    const again = (await desktop.windows(3)).find((page) => ![first, third].includes(page)) as Page;
    await tabNamed(again, "Box 3").waitFor();
    expect(await readWindow(again)).toEqual(closed);

    // This time the other choice is taken, which ends the whole program although more windows are
    // open.
    await button(first, "Close window").click();
    await (await asked(first)).getByRole("button", { name: "Quit Tovane" }).click();
    await expect.poll(() => desktop.process?.exitCode).toBe(0);
  },
);
