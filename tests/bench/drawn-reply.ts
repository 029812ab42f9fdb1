/*
 * Streams a reply with hundreds of tool calls into a thread that two browser profiles show. The
 * first sends the message with its whole history loaded, and the second opens the thread when the
 * reply is nearly done. Observers for long tasks are set in both pages before the message goes
 * out, and are read after the saved reply has arrived.
 */
import type { Page } from "playwright-core";
import { signIn } from "#platform/service/sync/testing.ts";
import { send, transcript, waitForSavedReply } from "../helpers/page/thread-pane.ts";
import type { Figure } from "./bench.ts";
import { openProfile } from "./meters/browser-profile.ts";
import { makeThread, openThread } from "./meters/remote-threads.ts";

const callCount = 600;
const joinAtCall = 580;

/** A fast and long reply in the real thread and its page, up to the arrival of its saved row. */
export async function measureDrawnReply(url: string): Promise<Figure[]> {
  const threadId = await makeThread(url, await signIn(url, "watcher"), 100);
  const profiles = await Promise.all([openProfile(url), openProfile(url)]);
  try {
    const first = await profiles[0].openAs("watcher");
    const second = await profiles[1].openAs("watcher");
    await openThread(first, threadId, "answer 99");
    // A reader at the end keeps only the pages that are drawn.
    await transcript(first).press("PageUp");
    // The condition is tried again and again, and each try asks for older messages, until none are
    // left above.
    await first.waitForFunction(() => {
      const history = window.__TOVANE_RUNTIME__?.panes.chat.tab?.content?.history;
      void history?.loadOlder();
      return !history?.hasMoreAbove;
    });
    const longestTasks = await Promise.all([first, second].map(watchLongTasks));

    await send(first, `[mock:rate,500,${callCount / 5}]`);
    await waitForCalls(first, joinAtCall);
    const joinedAt = performance.now();
    // The promise of the opening is dropped, so the wait below runs alongside it and the measured
    // time ends when the calls are there.
    await second.evaluate(
      (id) => void window.__TOVANE_RUNTIME__?.panes.chat.open({ type: "thread", threadId: id }),
      threadId,
    );
    await waitForCalls(second, joinAtCall);
    const joinMs = performance.now() - joinedAt;
    await Promise.all([first, second].map((page) => waitForSavedReply(page)));

    const [sender = 0, joiner = 0] = await Promise.all(longestTasks.map((read) => read()));
    return [
      { name: "Longest task, if one took 50 ms", value: sender, limit: 50, unit: " ms" },
      { name: "The same in a second browser", value: joiner, limit: 50, unit: " ms" },
      { name: "The second browser shows all of it", value: joinMs, limit: 2000, unit: " ms" },
    ];
  } finally {
    await Promise.all(profiles.map(({ close }) => close()));
  }
}

/** They are folded under one header, so it is the display that is asked. */
function waitForCalls(page: Page, count: number) {
  return page.waitForFunction(
    (wanted) => {
      const display = window.__TOVANE_RUNTIME__?.panes.chat.tab?.content?.display;
      // Just the last visible message is counted, so calls in earlier messages cannot end the wait
      // too soon.
      const segments = display?.visibleMessages.at(-1)?.segments ?? [];
      return segments.filter(({ type }) => type === "tool_call").length >= wanted;
    },
    count,
    { polling: 50, timeout: 300_000 },
  );
}

export async function watchLongTasks(page: Page): Promise<() => Promise<number>> {
  const durations = await page.evaluateHandle(() => {
    // Browsers report tasks from 50 ms on as long. The leading 0 is the answer when there were
    // none, where the maximum of an empty list would be minus infinity.
    const seen = [0];
    new PerformanceObserver((tasks) => {
      for (const { duration } of tasks.getEntries()) seen.push(duration);
    }).observe({ type: "longtask" });
    return seen;
  });
  // The handle keeps the page's own array, so a read includes whatever was added up to that
  // moment.
  return async () => Math.max(...(await durations.jsonValue()));
}
