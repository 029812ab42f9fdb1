/*
 * Measures the history tab of the desktop program with 20,000 visited pages. The pages are stored
 * for the program's account before it starts, and the tab is scrolled to its end until all of them
 * are listed. Then the same list is scrolled, searched and relieved of its newest 1,000 pages. The
 * removal has to come last, since the other figures are meant for the full history.
 */
import type { Locator, Page } from "playwright-core";
import { signIn } from "#platform/service/sync/testing.ts";
import { DesktopProgram } from "../helpers/desktop-program.ts";
import { emptyThread } from "../helpers/page/thread-pane.ts";
import type { ServiceProcess } from "../helpers/service-process.ts";
import type { Figure } from "./bench.ts";
import { rememberPages, waitForPages } from "./meters/history-rows.ts";
import { countLateKeys } from "./meters/late-keys.ts";
import { lostFrames } from "./meters/page-meters.ts";

const pageCount = 20_000;
const removedCount = 1000;

/** What a long history costs the tab that lists it. */
export async function measureHistoryList({ url, data }: ServiceProcess): Promise<Figure[]> {
  const program = new DesktopProgram(url, data);
  try {
    const email = await program.storeAccount();
    // This signIn takes a bare name, so the address is cut at its @.
    await rememberPages(await signIn(url, email.replace(/@.*/, "")), 0, pageCount);
    const page = await program.start();
    await emptyThread(page).waitFor();
    // Functions sent to the page can hold calls of this helper, which the page does not have. It
    // is set in the loaded document, so a reload would lose it.
    await page.evaluate("globalThis.__name = (value) => value");
    await waitForPages(page, pageCount);
    const list = await openWholeList(page);

    let spareRows = 0;
    // The meter answers the share of lost frames, so the count of rows leaves the callback through
    // the variable outside.
    const lost = await lostFrames(page, async () => {
      spareRows = await scroll(list);
    });
    const search = page.getByPlaceholder("Search history…");
    await search.focus();
    // Ten rounds of five characters and five Backspaces make 100 keys, so the count reads as a
    // percentage too. Each round ends with an empty field, and the removal below needs the list
    // unfiltered.
    const late = await countLateKeys(page, async () => {
      for (let round = 0; round < 10; round++) {
        await page.keyboard.type("page ", { delay: 50 });
        for (let key = 0; key < 5; key++) {
          await page.keyboard.press("Backspace");
          await page.waitForTimeout(50);
        }
      }
    });
    const { draws, transactions } = await removePages(page, list);
    return [
      {
        name: `Frames lost while ${pageCount} visited pages scroll`,
        value: 100 * lost,
        limit: 5,
        unit: " %",
      },
      { name: "Rows in the page beyond those in view", value: spareRows, limit: 24 },
      { name: `Late keys of 100 in the search among ${pageCount}`, value: late, limit: 5 },
      { name: `Transactions that remove ${removedCount} pages`, value: transactions, limit: 1 },
      { name: "Times that this draws the list", value: draws, limit: 1 },
    ];
  } finally {
    // Also runs when a step before has failed or timed out, so that no program stays behind.
    await program.remove();
  }
}

/** Goes on to its end. Answers what scrolls. */
async function openWholeList(page: Page): Promise<Locator> {
  await page.evaluate(() =>
    window.__TOVANE_RUNTIME__?.panes.navigation.openResource({
      config: { type: "browser-history" },
    }),
  );
  const rows = page.getByRole("region", { name: "History" }).getByRole("group");
  await rows.first().waitFor();
  // Two steps up from a row: first the element that holds the rows, then the one that scrolls.
  // removePages takes the first child of the scroller for the holder of the rows, so another layer
  // between them would upset both.
  const list = rows.first().locator("xpath=../..");
  await fillList(list, pageCount);
  return list;
}

/** Scrolls on until it has so many pages. */
function fillList(list: Locator, count: number): Promise<void> {
  return list.evaluate(async (scroller, count) => {
    const history = window.__TOVANE_RUNTIME__?.browserHistory;
    // More pages are listed as the end comes into view, so this jumps to the new end once a frame.
    // Without a runtime the length becomes NaN, the comparison is false and the loop ends at once.
    while (Number(history?.filteredUrls.length) < count) {
      scroller.scrollTop = scroller.scrollHeight;
      await new Promise(requestAnimationFrame);
    }
  }, count);
}

/** Scrolls 40 px a frame, so 2,400 px a second, and answers the most rows that were out of view at once. */
function scroll(list: Locator): Promise<number> {
  return list.evaluate(async (scroller) => {
    let most = 0;
    for (let frame = 0; frame < 300; frame++) {
      // Goes from 10,000 to 21,960 px, away from the top, so that there can be spare rows on both
      // sides. The place follows from the frame's number, so the way is the same in each run.
      scroller.scrollTop = 10_000 + frame * 40;
      await new Promise(requestAnimationFrame);
      const { top, bottom } = scroller.getBoundingClientRect();
      const rows = [...scroller.querySelectorAll("[role=group]")];
      const unseen = rows.filter((row) => {
        const box = row.getBoundingClientRect();
        // A row that merely touches an edge counts as out of view, one that shows in part does
        // not.
        return box.bottom <= top || box.top >= bottom;
      });
      most = Math.max(most, unseen.length);
    }
    return most;
  });
}

/** The newest, as a user would. */
async function removePages(page: Page, list: Locator) {
  // The search may have left a shorter list, and the selection below needs 1,000 pages to take.
  await fillList(list, removedCount);
  await list.evaluate(async (scroller, count) => {
    const runtime = window.__TOVANE_RUNTIME__;
    if (!runtime) throw new Error("The client has not started");
    const { browserHistory: history, db } = runtime;
    scroller.scrollTop = 0;
    history.selection.selectMultiple(history.filteredUrls.slice(0, count).map(({ id }) => id));
    // Leaves time to draw the selection before the counters and the observer exist, so that it is
    // not taken for a part of the removal.
    await new Promise((resolve) => setTimeout(resolve, 1000));
    window.benchRemoval = { draws: 0, transactions: 0 };
    // Kept before the method is replaced, and bound, since it is called without its object below.
    const writeTransaction = db.writeTransaction.bind(db);
    db.writeTransaction = (run) =>
      writeTransaction((transaction) => {
        // One flag for each transaction: three statements on browser_history in the same one count
        // once, while three transactions of one statement count three times.
        let isRemoval = false;
        const execute: typeof transaction.execute = (sql, values) => {
          if (!isRemoval && sql.includes("browser_history")) window.benchRemoval.transactions++;
          isRemoval ||= sql.includes("browser_history");
          return transaction.execute(sql, values);
        };
        // The work gets these two methods and no other, so a client that comes to use a further
        // one inside a transaction needs it passed on here.
        return run({ execute, getAll: (...query) => transaction.getAll(...query) });
      });
    // It is told once for all that a view changes at a time.
    const rows = scroller.firstElementChild as Element;
    // Sees rows that come or go directly in this element, not changes within a row.
    new MutationObserver(() => window.benchRemoval.draws++).observe(rows, { childList: true });
  }, removedCount);
  const history = page.getByRole("region", { name: "History" });
  await history.getByRole("button", { name: "Delete" }).click();
  await page.waitForFunction(
    (count) => window.__TOVANE_RUNTIME__?.browserHistory.totalUrlCount === count,
    pageCount - removedCount,
  );
  // The count can fall before the last write or drawing is done, and late ones have to be in the
  // figures.
  await page.waitForTimeout(2000);
  return page.evaluate(() => window.benchRemoval);
}

declare global {
  interface Window {
    benchRemoval: { draws: number; transactions: number };
  }
}
