/*
 * Measures a sidebar of 2,000 chats: how soon a clicked chat is marked and can be read, and how
 * smoothly the list scrolls. The chats are uploaded first and nine of them get a history; then one
 * page does the clicks and after them the scrolling. timeClick and scroll run inside the page and
 * go by its animation frames, so the way between test and browser is not in their numbers.
 */
import type { Page } from "playwright-core";
import { signIn } from "#platform/service/sync/testing.ts";
import { uploadChats } from "../helpers/many-chats.ts";
import { chatRow, chatRows } from "../helpers/page/sidebar.ts";
import type { Figure } from "./bench.ts";
import { openProfile } from "./meters/browser-profile.ts";
import { median } from "./meters/median.ts";
import { lostFrames } from "./meters/page-meters.ts";
import { post } from "./meters/remote-threads.ts";

const chatCount = 2000;
const clickedCount = 9;
const scrolledFrames = 300;

/** What scrolling and a click cost in a list of 2,000 chats. */
export async function measureSidebar(url: string): Promise<Figure[]> {
  const user = await signIn(url, "talkative");
  const ids = await uploadChats(user, chatCount);
  // The first nine ids must be those of Chat 1 to Chat 9, since these are the rows clicked below,
  // and the click waits for the text "answer 9".
  for (const id of ids.slice(0, clickedCount)) await post(url, user, id, "[mock:history,9]");
  const profile = await openProfile(url);
  try {
    const page = await profile.openAs("talkative");
    // Strictly more than 2,000, so at least one chat besides the uploaded ones has to be in the
    // list.
    await page.waitForFunction(
      (count) => Number(window.__TOVANE_RUNTIME__?.thread.list.flatChats.length) > count,
      chatCount,
    );
    // Until the newest pages of the threads are on the device.
    await page.waitForTimeout(5000);

    const clicks = [];
    for (let number = 1; number <= clickedCount; number++) {
      // The word boundary keeps "Chat 1" from matching "Chat 10" or "Chat 1999" as well.
      clicks.push(await chatRow(page, `Chat ${number}\\b`).evaluate(timeClick, "answer 9"));
      await page.waitForTimeout(500);
    }
    await chatRow(page, "Tovane").click();
    await page.waitForTimeout(1000);
    // Set from within the callback, because lostFrames itself answers the share of lost frames.
    let spareRows = 0;
    const lost = await lostFrames(page, async () => {
      spareRows = await scroll(page);
    });
    const marked = Math.max(...clicks.map((click) => click.frames));
    const readable = median(clicks.map(({ ms }) => ms));
    return [
      { name: "Frames lost while 2,000 chats scroll", value: 100 * lost, limit: 5, unit: " %" },
      { name: "Rows in the page beyond those in view", value: spareRows, limit: 20 },
      { name: "Frames until a clicked chat is marked", value: marked, limit: 1 },
      { name: "Until its messages can be read", value: readable, limit: 100, unit: " ms" },
    ];
  } finally {
    await profile.close();
  }
}

/** Scrolls 40 px a frame, so 2,400 px a second, and answers the most rows that were out of view at once. */
function scroll(page: Page): Promise<number> {
  return chatRows(page)
    .first()
    .evaluate(async (row, frames) => {
      const list = row.parentElement as HTMLElement;
      const scroller = list.parentElement as HTMLElement;
      // A list 700 px high with rows of 32 px has 21 in view. If 35 rows are in the page, 14 of
      // them are spare.
      const inView = Math.floor(scroller.clientHeight / row.clientHeight);
      let most = 0;
      for (let frame = 0; frame < frames; frame++) {
        scroller.scrollTop = frame * 40;
        await new Promise(requestAnimationFrame);
        // Looked at after the frame, when the list has had the chance to draw for the new
        // position.
        most = Math.max(most, list.childElementCount - inView);
      }
      return most;
    }, scrolledFrames);
}

/** Runs in the page. */
async function timeClick(row: HTMLElement, lastWords: string) {
  const start = performance.now();
  row.click();
  let frames = 0;
  do {
    // At least one frame passes before the mark is looked for, so 1 is the best result and also
    // the limit.
    await new Promise(requestAnimationFrame);
    frames++;
  } while (row.ariaCurrent !== "true");
  // The histories end in the same words, so the search keeps to a log that is not hidden and no
  // longer busy. A pane left from an earlier click would otherwise match at once.
  const shownLog = "[data-chat-pane] [aria-hidden=false] [role=log][aria-busy=false]";
  while (!document.querySelector(shownLog)?.textContent?.includes(lastWords)) {
    await new Promise(requestAnimationFrame);
  }
  // The time runs from the click through both waits, the one for the mark included.
  return { frames, ms: performance.now() - start };
}
