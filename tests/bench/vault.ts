/*
 * Gives two users vaults of 50 and 5,000 secrets and compares how soon each shows its first rows.
 * The page of the larger vault stays open afterwards, since the count of rows out of view and the
 * search both work on the list that its last round opened. openingMs steers a page from outside,
 * while timeOpening and countSpareRows are sent into it and so can't use anything of this module.
 */
import type { Page } from "playwright-core";
import { signIn } from "#platform/service/sync/testing.ts";
import type {} from "#shared/runtime/platforms/page-runtime.ts";
import { send } from "../helpers/page/thread-pane.ts";
import type { Figure } from "./bench.ts";
import { openProfile } from "./meters/browser-profile.ts";
import { countLateKeys } from "./meters/late-keys.ts";
import { median } from "./meters/median.ts";

const rounds = 5;

/** A vault of 5,000 secrets beside one of 50. */
export async function measureVault(url: string): Promise<Figure[]> {
  const profile = await openProfile(url);
  try {
    for (const user of ["keeper-of-few", "keeper-of-many"]) await signIn(url, user);
    const few = await profile.openAs("keeper-of-few");
    const fewMs = await openingMs(few, 50);
    await few.close();
    const page = await profile.openAs("keeper-of-many");
    const manyMs = await openingMs(page, 5000);
    const spareRows = await page.evaluate(countSpareRows);
    await page.keyboard.press("/");
    const lateKeys = await countLateKeys(page, () => searchWithManyKeys(page));
    return [
      { name: "Opening 5,000 secrets, as against 50", value: manyMs / fewMs, limit: 2 },
      { name: "Rows of secrets out of view", value: spareRows, limit: 20 },
      { name: "Late keys of 100, in the search of 5,000 secrets", value: lateKeys, limit: 5 },
    ];
  } finally {
    await profile.close();
  }
}

async function openingMs(page: Page, count: number): Promise<number> {
  await page.setViewportSize({ width: 1800, height: 900 });
  await send(page, `[mock:vault,${count}]`);
  // Until the runtime is there, the count is NaN, which is greater than nothing, so the wait goes
  // on.
  await page.waitForFunction(async (wanted) => {
    const rows = await window.__TOVANE_RUNTIME__?.db.getAll("SELECT count(*) AS n FROM secrets");
    return Number(rows?.[0]?.n) > wanted;
  }, count);
  const times: number[] = [];
  for (let round = 0; round < rounds; round++) {
    // With a vault still open after the reload, timeOpening would find rows at once and measure
    // nothing.
    await page.evaluate(() => window.__TOVANE_RUNTIME__?.panes.work.tabs.closeAll());
    await page.waitForTimeout(500);
    await page.reload();
    await page.getByRole("textbox", { name: "Message" }).waitFor();
    await page.waitForTimeout(2000);
    times.push(await page.evaluate(timeOpening));
  }
  return median(times);
}

/** Each key changes the rows that are listed. */
async function searchWithManyKeys(page: Page) {
  // 25 times four keys make the 100 of the figure. Each group types "1", then "12", and deletes
  // both, so the search is empty again before the next.
  for (const key of Array(25).fill(["1", "2", "Backspace", "Backspace"]).flat()) {
    await page.keyboard.press(key);
    await page.waitForTimeout(50);
  }
}

// What follows runs in the page.

/** Until the first rows are painted. */
async function timeOpening(): Promise<number> {
  const startedAt = performance.now();
  window.__TOVANE_RUNTIME__?.panes.navigation.openResource({ config: { type: "vault" } });
  // Looks once per frame, so a time is only as exact as a frame is long.
  while (!document.querySelector('[role="option"]')) {
    await new Promise((resolve) => requestAnimationFrame(resolve));
  }
  return performance.now() - startedAt;
}

function countSpareRows(): number {
  const list = document.querySelector('[role="listbox"][aria-label="Secrets"]');
  const view = list?.getBoundingClientRect();
  const rows = [...(list?.querySelectorAll('[role="option"]') ?? [])];
  if (!view || rows.length === 0) throw new Error("The vault lists nothing");
  // A row that merely touches the edge counts as out of view: in a list from 100 to 700, one at
  // 700 to 740 counts, one at 690 to 730 doesn't.
  return rows.filter((row) => {
    const { top, bottom } = row.getBoundingClientRect();
    return bottom <= view.top || top >= view.bottom;
  }).length;
}
