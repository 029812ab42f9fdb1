/*
 * Fills five folders with 1,000 files each, opens them in the drive, and counts the rows drawn
 * while all files are selected and then dragged over two empty folders. The counting script must
 * be in the context before the page is made. Each measurement puts its own set behind the page's
 * drawing hook, acts, and reads the set's size, so nothing carries over from one to the next.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import type { Page } from "playwright-core";
import { filesFolder, names, openFiles, row } from "../helpers/page/drive-tab.ts";
import { signIn } from "../helpers/page/sign-in.ts";
import type { Figure } from "./bench.ts";
import { openProfile } from "./meters/browser-profile.ts";
import { countRenders, waitForLateViews } from "./meters/render-count.ts";

/** As many as the first page of a folder has. */
const filesInFolder = 1000;

/** How many rows are drawn anew while 5,000 are selected and dragged. */
export async function measureDriveDragging(url: string): Promise<Figure[]> {
  const profile = await openProfile(url);
  try {
    await profile.context.addInitScript(countRenders);
    const page = await profile.context.newPage();
    const folder = await filesFolder(await signIn(page));
    for (const name of ["a-first", "a-second"]) mkdirSync(`${folder}/${name}`);
    for (const name of ["b", "c", "d", "e", "f"]) {
      mkdirSync(`${folder}/${name}`);
      for (let number = 0; number < filesInFolder; number++) {
        writeFileSync(`${folder}/${name}/${name}-${number}`, "");
      }
    }
    await openFiles(page);
    await row(page, "a-first").waitFor();
    await page.evaluate(openAllFolders);
    // The items include the folders, so the count exceeds 5,000 once the files of all five are
    // there.
    await page.waitForFunction(
      (count) => Number(window.__TOVANE_RUNTIME__?.drive.flatItems.length) > count,
      5 * filesInFolder,
      { timeout: 60_000 },
    );
    await waitForLateViews(page);
    const selecting = await rowsDrawn(page, () => page.evaluate(selectAllFiles));
    const rowsInPage = (await names(page)).length;

    const hoverTwice = async (name: string) => {
      // The browser tells of a new place at the second move.
      for (let move = 0; move < 2; move++) await row(page, name).hover();
    };
    await row(page, "b-0").first().hover();
    await page.mouse.down();
    // The drag begins and reaches its first target before counting starts. What is left to count
    // is the step to the next folder: the row that is left and the row that is entered, hence the
    // limit of 2.
    await hoverTwice("a-first");
    const dragging = await rowsDrawn(page, () => hoverTwice("a-second"));
    await page.mouse.up();
    return [
      {
        name: "Rows drawn beyond those in the page, selecting 5,000",
        value: Math.max(0, selecting - rowsInPage),
        limit: 0,
      },
      { name: "Rows drawn as they are dragged to the next folder", value: dragging, limit: 2 },
    ];
  } finally {
    await profile.close();
  }
}

function openAllFolders() {
  const tree = window.__TOVANE_RUNTIME__?.drive.tree;
  for (const { key, node } of tree?.rows ?? []) {
    // Names of a single letter match, so the two target folders stay closed.
    if (/^[b-f]$/.test(node.name)) tree?.toggleExpanded(key);
  }
}

function selectAllFiles() {
  const tree = window.__TOVANE_RUNTIME__?.drive.tree;
  const files = tree?.rows.filter(({ node }) => node.type === "file") ?? [];
  tree?.selection.selectMultiple(files.map(({ key }) => key));
}

async function rowsDrawn(page: Page, act: () => Promise<void>): Promise<number> {
  const drawn = await page.evaluateHandle(() => {
    // A set counts a row once however often it is drawn: 42 different rows with 40 in the page
    // give 2 too many.
    const keys = new Set<unknown>();
    window.onViewDrawn = ({ row, list }) => {
      if (row && list) keys.add(row);
    };
    return keys;
  });
  await act();
  // Drawing may follow the action a little later, and would be missed without this pause.
  await page.waitForTimeout(200);
  return drawn.evaluate((rows) => rows.size);
}
