/*
 * Measures how soon a sent message appears in a thread with a long history. measureSending has the
 * mock write a history, loads older pages until 200 messages are there, and then sends nine short
 * messages, waiting for each reply to be saved. pressEnter does the timing inside the page, so the
 * way between test and browser is not in it.
 */
import {
  editorOf,
  messageBox,
  openMainThread,
  send,
  waitForSavedReply,
} from "../helpers/page/thread-pane.ts";
import type { Figure } from "./bench.ts";
import { openProfile } from "./meters/browser-profile.ts";
import { median } from "./meters/median.ts";

const rounds = 9;

/** From Enter until the message is on screen, with 200 messages loaded. */
export async function measureSending(url: string): Promise<Figure[]> {
  const profile = await openProfile(url);
  try {
    const page = await profile.context.newPage();
    await openMainThread(page);
    await send(page, "[mock:history,100]");
    await waitForSavedReply(page);
    await page.getByText("answer 100", { exact: true }).waitFor();
    // A reader at the end keeps only the newest pages.
    await page.getByText("answer 100", { exact: true }).hover();
    await page.mouse.wheel(0, -400);
    await page.waitForFunction(() => {
      const thread = window.__TOVANE_RUNTIME__?.panes.chat.tab?.content;
      // Asked again at each poll, and its result is dropped because the next line looks at the
      // count itself. Without a thread the count is NaN, and NaN >= 200 is false, so the wait goes
      // on.
      void thread?.history.loadOlder();
      return Number(thread?.view.messages.length) >= 200;
    });

    const sends = [];
    for (let round = 0; round < rounds; round++) {
      // The number of the round makes each text different, so pressEnter cannot take an earlier
      // message for the new one.
      await messageBox(page).fill(`round ${round} [mock:text-only,50]`);
      sends.push(await editorOf(messageBox(page)).evaluate(pressEnter));
      await waitForSavedReply(page);
    }
    // The frames are judged by the worst round, the script by the median one.
    return [
      {
        name: "Frames until a sent message is on screen",
        value: Math.max(...sends.map(({ frames }) => frames)),
        limit: 1,
      },
      { name: "Script for it", value: median(sends.map(({ ms }) => ms)), limit: 16, unit: " ms" },
    ];
  } finally {
    await profile.close();
  }
}

/** Runs in the page. */
async function pressEnter(box: Element) {
  // Read before the key is pressed, because sending empties the box.
  const text = box.textContent;
  const startedAt = performance.now();
  // dispatchEvent runs the listeners before it returns, so their work falls within the measured
  // time.
  box.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true }));
  // React draws in a microtask.
  await Promise.resolve();
  const ms = performance.now() - startedAt;
  // Counts from 1: a message that is there after the first frame gives 1, which is the limit.
  for (let frames = 1; ; frames++) {
    await new Promise(requestAnimationFrame);
    const last = [...document.querySelectorAll("[data-row=user]")].at(-1);
    if (last?.textContent?.includes(text) && !box.textContent) return { frames, ms };
  }
}
