/*
 * Opens the commit dialog on a repository with 5,000 new files and measures three things in turn:
 * how many rows are in the document beyond the visible ones, how much one tick draws again, and
 * whether list and diff come back without any answer from outside. The last needs the dialog to
 * have been open before, and it blocks the page's requests for good, so it must stay at the end.
 * Files are written straight to disk and the page is left to find them.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import type { Locator, Page } from "playwright-core";
import { chip, git, openRepository } from "../helpers/page/repositories.ts";
import type { Figure } from "./bench.ts";
import { openProfile } from "./meters/browser-profile.ts";
import { countRenders } from "./meters/render-count.ts";

const changedFiles = 5000;

declare global {
  interface Window {
    drawnFiles: number;
  }
}

/** What 5,000 changed files cost the commit dialog, and what it shows again without a command. */
export async function measureCommitDialog(url: string): Promise<Figure[]> {
  const profile = await openProfile(url);
  try {
    const page = await profile.context.newPage();
    // Added before openRepository loads the page, because init scripts do not reach a document
    // that is already there.
    await page.addInitScript(countRenders);
    const { folder } = await openRepository(page, "acme/website", { url });
    mkdirSync(`${folder}/many`);
    // With one committed file in it the folder is known to git. A wholly untracked folder would by
    // default be reported as a single entry and not as 5,000 files.
    writeFileSync(`${folder}/many/known`, "");
    git(folder, "add", ".");
    git(folder, "commit", "-qm", "Begin");
    for (let number = 0; number < changedFiles; number++) {
      writeFileSync(`${folder}/many/file-${number}.txt`, `text ${number}`);
    }
    await chip(page, "website", `Commit ${changedFiles} added`).click({ timeout: 60_000 });
    const list = page.getByRole("grid", { name: "Changed files" });
    // The text of file-0.txt. No other file contains it, since "text 10" has a digit in between.
    const diff = page.locator(".cm-content", { hasText: "text 0" });
    await diff.waitFor();

    const drawnByTick = await countDrawnFiles(page, () => page.keyboard.press("Space"));
    const spareRows = await scroll(list);

    await page.keyboard.press("Escape");
    await list.waitFor({ state: "detached" });
    // The handler neither answers nor continues, so these requests stay pending. What the dialog
    // shows from here on can only come from what the page already has.
    await profile.context.route(/\/(rpc|status)$/, () => {});
    await chip(page, "website", /^Commit/).click();
    // Turns the timeout into false, so that a missing part becomes a figure and not a failed run.
    const isShown = (part: Locator) =>
      part.waitFor({ timeout: 5000 }).then(
        () => true,
        () => false,
      );
    const missing = [await isShown(list), await isShown(diff)].filter((shown) => !shown);
    return [
      { name: "Rows of 5,000 changed files beyond those in view", value: spareRows, limit: 20 },
      { name: "Files and diffs drawn again by a tick", value: drawnByTick, limit: 1 },
      { name: "Of list and diff, waits for a command again", value: missing.length, limit: 0 },
    ];
  } finally {
    await profile.close();
  }
}

/** The rows have a tick, and the pane beside them has a diff. */
async function countDrawnFiles(page: Page, act: () => Promise<void>): Promise<number> {
  // Lets draws that are still due from opening the dialog pass before the count starts.
  await page.waitForTimeout(2000);
  await page.evaluate(() => {
    window.drawnFiles = 0;
    window.onViewDrawn = (props) => {
      // Views are told apart by their properties: a row has staged and path, the diff has filename
      // and diff. Other views are not counted.
      const isRow = "staged" in props && "path" in props;
      if (isRow || ("filename" in props && "diff" in props)) window.drawnFiles++;
    };
  });
  await act();
  // The new total shows that the tick has arrived, so the counter is read only after this.
  await page.getByText("4,999 of 5,000 files").waitFor();
  return page.evaluate(() => window.drawnFiles);
}

/** Answers the most rows that were out of view at once. */
function scroll(list: Locator): Promise<number> {
  return list.evaluate(async (list) => {
    // A live collection of all elements with the class of a row, so its length follows the list as
    // rows come and go.
    const rows = list.getElementsByClassName(list.querySelector("[data-path]")?.className ?? "");
    // A list 600 px high with rows of 30 px shows 20; with 35 rows in the document, 15 are spare.
    const inView = Math.floor(list.clientHeight / (rows[0]?.clientHeight ?? 1));
    let most = 0;
    // Visits 101 positions from top to bottom; the browser limits the last one to the end of the
    // list. Waiting for a frame lets the list react to each.
    for (let part = 0; part <= 100; part++) {
      list.scrollTop = (list.scrollHeight * part) / 100;
      await new Promise(requestAnimationFrame);
      most = Math.max(most, rows.length - inView);
    }
    return most;
  });
}
