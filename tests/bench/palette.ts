import type { Page } from "playwright-core";
import { addLocalRows } from "../helpers/page/local-database.ts";
import { editorOf, messageBox, openMainThread } from "../helpers/page/thread-pane.ts";
import type { Figure } from "./bench.ts";
import { openProfile } from "./meters/browser-profile.ts";
import { median } from "./meters/median.ts";
import type { Fiber } from "./meters/render-count.ts";

declare global {
  interface Window {
    benchRowsDrawn: number;
  }
}

/** The oldest rows hold these words, so each search goes through all of them. */
const words = ["alpha", "bravo", "charlie", "delta", "echo", "foxtrot", "golf"];

/** The palette and the "@" menu in a space with 50,000 drive items and 5,000 chats. */
export async function measurePalette(url: string): Promise<Figure[]> {
  const profile = await openProfile(url);
  try {
    const page = await profile.context.newPage();
    await page.addInitScript(countDrawnRows);
    await fillSpace(page);
    const openings = [];
    for (let round = 0; round < 8; round++) {
      await page.keyboard.press("Escape");
      await page.waitForTimeout(500);
      openings.push(await page.evaluate(timeOpening));
    }
    const searches = [];
    for (const word of words) {
      await page.waitForTimeout(400);
      searches.push(await page.evaluate(timeSearch, word));
    }
    await page.getByRole("combobox").fill("");
    await page.waitForTimeout(400);
    await page.evaluate("benchRowsDrawn = 0");
    await page.keyboard.press("ArrowDown");
    await page.waitForTimeout(100);
    const rowsDrawn = await page.evaluate(() => window.benchRowsDrawn);

    await page.keyboard.press("Escape");
    await editorOf(messageBox(page)).focus();
    const mentionTimes = [];
    for (let round = 0; round < 5; round++) {
      await page.waitForTimeout(400);
      mentionTimes.push(await page.evaluate(timeMentions));
      await page.keyboard.press("Backspace");
    }

    const [first, ...later] = openings;
    const frames = median(later.map((opening) => opening.frames));
    const filterFrames = Math.max(...searches.map((search) => search.filterFrames));
    const foundMs = median(searches.map((search) => search.foundMs));
    const taskMs = median(searches.map((search) => search.longestTaskMs));
    return [
      { name: "The palette's first opening", value: first?.ms ?? 0, limit: 100, unit: " ms" },
      { name: "Frames until it opens later", value: frames, limit: 2 },
      { name: "Frames until a text filters the commands", value: filterFrames, limit: 1 },
      { name: "Files and chats among 55,000", value: foundMs, limit: 50, unit: " ms" },
      { name: "The longest task meanwhile", value: taskMs, limit: 16, unit: " ms" },
      { name: "Rows drawn when the selection moves", value: rowsDrawn, limit: 2 },
      { name: 'The first rows after "@"', value: median(mentionTimes), limit: 50, unit: " ms" },
    ];
  } finally {
    await profile.close();
  }
}

async function fillSpace(page: Page) {
  const { spaceId, userId } = await openMainThread(page);
  const rows = (count: number, fields: (name: string) => object) =>
    Array.from({ length: count }, (_, index) => ({
      id: crypto.randomUUID(),
      space_id: spaceId,
      updated_at: index,
      ...fields(`Quarterly ${words[index] ?? "notes"} ${index}`),
    }));
  const item = (name: string) => ({ name: `${name}.md`, path: `${name}.md`, type: "file" });
  const chat = (name: string) => ({ title: `${name} chat`, user_id: userId });
  await addLocalRows(page, "drive_items", rows(50_000, item));
  await addLocalRows(page, "threads", rows(5000, chat));
  await page.waitForTimeout(3000);
}

// What follows runs in the page.

async function timeOpening() {
  const startedAt = performance.now();
  const key = { key: "k", code: "KeyK", ctrlKey: true, bubbles: true };
  document.activeElement?.dispatchEvent(new KeyboardEvent("keydown", key));
  let frames = 0;
  do {
    await new Promise(requestAnimationFrame);
    frames++;
  } while (!document.querySelector("[role=option]"));
  return { frames, ms: performance.now() - startedAt };
}

async function timeSearch(word: string) {
  const field = document.querySelector("[role=dialog] input") as HTMLInputElement;
  const shown = () => document.querySelector("[role=listbox]")?.textContent ?? "";
  const type = (text: string) => {
    field.select();
    document.execCommand(text ? "insertText" : "delete", false, text);
  };
  type("");
  await new Promise((resolve) => setTimeout(resolve, 400));

  const startedAt = performance.now();
  type(word);
  const filtered = (async () => {
    let frames = 0;
    do {
      await new Promise(requestAnimationFrame);
      frames++;
    } while (shown().includes("Settings"));
    return frames;
  })();
  let lastAt = startedAt;
  let longestTaskMs = 0;
  while (shown().split(word).length < 3) {
    await new Promise((resolve) => setTimeout(resolve));
    longestTaskMs = Math.max(longestTaskMs, performance.now() - lastAt);
    lastAt = performance.now();
  }
  return { filterFrames: await filtered, foundMs: lastAt - startedAt, longestTaskMs };
}

async function timeMentions() {
  const startedAt = performance.now();
  document.execCommand("insertText", false, "@");
  while (!document.querySelector("[role=option]")) await new Promise(requestAnimationFrame);
  return performance.now() - startedAt;
}

/** Stands where developer tools would listen to React, and counts the rows that got new properties. */
function countDrawnRows() {
  const seen = new WeakSet<object>();
  const visit = (fiber: Fiber | null) => {
    for (let next = fiber; next; next = next.sibling) {
      const props = next.memoizedProps;
      if (next.type === "div" && props?.role === "option" && !seen.has(props)) {
        seen.add(props);
        window.benchRowsDrawn++;
      }
      if (next.child !== next.alternate?.child) visit(next.child);
    }
  };
  window.benchRowsDrawn = 0;
  Object.assign(window, {
    __REACT_DEVTOOLS_GLOBAL_HOOK__: {
      supportsFiber: true,
      inject: () => 1,
      onCommitFiberUnmount() {},
      onCommitFiberRoot: (_id: number, root: { current: Fiber }) => visit(root.current),
    },
  });
}
