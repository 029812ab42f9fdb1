/*
 * Measures the drive tree in a browser, first with 200 open files and then with 20,000 more. The
 * cost of a new file is taken in the same folder both times, so the number of open rows is what
 * differs between the two. After that the long tree is scrolled and ranges are selected in it. The
 * order matters, because the folders stay open and each later step builds on the rows that are
 * there.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import type { Locator, Page } from "playwright-core";
import { signIn } from "#platform/service/sync/testing.ts";
import { ask } from "#platform/service/test-requests.ts";
import { sidebar } from "../helpers/page/sidebar.ts";
import type { Figure } from "./bench.ts";
import { openProfile } from "./meters/browser-profile.ts";
import { median } from "./meters/median.ts";
import { countFrames, watchScriptTime } from "./meters/page-meters.ts";

const countedMs = 5000;
const filesInFolder = 1000;

/** What 20,000 open rows cost the reader, and what a new file costs among them. */
export async function measureDrive(url: string): Promise<Figure[]> {
  const { spaceId } = await signIn(url, "archivist");
  const profile = await openProfile(url);
  try {
    const page = await profile.openAs("archivist");
    const { body } = await ask(url, "GET /dev/drive");
    const { containerId, folder } = body.find(
      (one: { spaceId: string; name: string }) => one.spaceId === spaceId && one.name === "Files",
    );
    await sidebar(page).getByRole("button", { name: "Drive" }).click();
    await page.getByRole("treeitem", { name: "Files" }).click();

    fill(`${folder}/short`, 200);
    await openFolders(page, [`fs:${containerId}:short`], 200);
    const costAmongFew = await costOfNewFile(page, `${folder}/short`);

    const around = ["a", "a/b", "a/b/c", "a/b/c/d"];
    const names = Array.from({ length: 20 }, (_, index) => `a/b/c/d/long-${index}`);
    for (const name of names) fill(`${folder}/${name}`, filesInFolder);
    // Parents come before their children, since the long folders lie four levels down and show up
    // when the folders around them are open.
    const keys = [...around, ...names].map((name) => `fs:${containerId}:${name}`);
    await openFolders(page, keys, names.length * filesInFolder);
    const costAmongMany = await costOfNewFile(page, `${folder}/short`);

    const tree = page.getByRole("tree", { name: "Drive" });
    const idleFrames = await countFrames(page, countedMs);
    const [frames, spareRows] = await Promise.all([countFrames(page, countedMs), scroll(tree)]);
    const lateRows = await countLateMarks(tree);
    // Frames at rest are the measure: 300 idle and 291 while scrolling are 3 % lost. A scroll that
    // happens to get more frames counts as 0.
    const lost = 100 * Math.max(0, 1 - frames / idleFrames);
    return [
      { name: "Frames lost while 20,000 files scroll", value: lost, limit: 5, unit: " %" },
      // Twenty, and the storage and the folder that stay above them.
      { name: "Rows in the page beyond those in view", value: spareRows, limit: 22 },
      {
        name: "Of 20 ranges up to 20,000 files, not marked in the next frame",
        value: lateRows,
        limit: 0,
      },
      {
        name: "A new file among 20,000, script to that among 200",
        value: costAmongMany / costAmongFew,
        limit: 3,
      },
    ];
  } finally {
    await profile.close();
  }
}

function fill(folder: string, count: number) {
  mkdirSync(folder, { recursive: true });
  for (let number = 0; number < count; number++) writeFileSync(`${folder}/file-${number}.txt`, "");
}

async function openFolders(page: Page, keys: string[], rowCount: number) {
  await page.evaluate((keys) => {
    for (const key of keys) window.__TOVANE_RUNTIME__?.drive.tree?.toggleExpanded(key);
  }, keys);
  await page.waitForFunction(
    (count) => Number(window.__TOVANE_RUNTIME__?.drive.flatItems.length) > count,
    rowCount,
    { timeout: 120_000 },
  );
  // Work that follows the arrival of the rows should be over before any cost is taken.
  await page.waitForTimeout(3000);
}

async function costOfNewFile(page: Page, folder: string): Promise<number> {
  const scriptTime = await watchScriptTime(page);
  const costs = [];
  for (let number = 0; number < 7; number++) {
    const before = await scriptTime();
    writeFileSync(`${folder}/new-${Date.now()}.txt`, "");
    await page.waitForTimeout(1500);
    // Takes in all script time of the 1.5 s after the write, so the file needs no signal of its
    // arrival. The median of seven drops a round that unrelated work has made dear.
    costs.push((await scriptTime()) - before);
  }
  return median(costs);
}

/** Selects from the first row up to one in view, further down each time. */
function countLateMarks(tree: Locator): Promise<number> {
  return tree.evaluate(async (list) => {
    const nextFrame = () => new Promise(requestAnimationFrame);
    const rowInView = () => {
      const { left, top, height } = list.getBoundingClientRect();
      const element = document.elementFromPoint(left + 100, top + height / 2);
      return element?.closest("[role=treeitem]") ?? undefined;
    };
    let late = 0;
    for (let part = 1; part <= 20; part++) {
      // Puts the end of each twentieth at the lower edge: with 400,000 px of rows and 800 px in
      // view, the first stop is at 19,200 and the last at 399,200, the end of the list.
      list.scrollTop = (list.scrollHeight * part) / 20 - list.clientHeight;
      // Five frames let the rows at the new place be drawn before one of them is looked up.
      for (let frame = 0; frame < 5; frame++) await nextFrame();
      const row = rowInView();
      row?.dispatchEvent(new MouseEvent("click", { bubbles: true, shiftKey: true }));
      await nextFrame();
      // A single frame has passed since the click. A place where no row was found counts as late
      // as well.
      if (row?.ariaSelected !== "true") late++;
    }
    return late;
  });
}

/** Scrolls at 2,400 px a second, and answers the most rows that were out of view at once. */
function scroll(tree: Locator): Promise<number> {
  return tree.evaluate(async (list, ms) => {
    // This collection is live, so its length follows the rows as they come and go during the
    // scroll.
    const rows = list.getElementsByClassName("row-actions-host");
    const inView = Math.floor(list.clientHeight / (rows[0]?.clientHeight ?? 1));
    let most = 0;
    for (const start = performance.now(); performance.now() < start + ms; ) {
      // The place comes from the time passed and not from the number of frames, so a slow page
      // still covers the same 12,000 px in 5 s.
      list.scrollTop = (performance.now() - start) * 2.4;
      await new Promise(requestAnimationFrame);
      most = Math.max(most, rows.length - inView);
    }
    return most;
  }, countedMs);
}
