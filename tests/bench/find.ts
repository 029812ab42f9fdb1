/*
 * Times the search of a chat tab over 10,000 messages built in the page. measureFind first gets
 * one saved reply, which searchTimes then copies into the list that the tab shows, before it opens
 * the search and runs eight queries. The first round gives the longest task, and the median of the
 * other seven gives the time to the first hits.
 */
import type {} from "#shared/runtime/platforms/page-runtime.ts";
import { openMainThread, send, waitForSavedReply } from "../helpers/page/thread-pane.ts";
import type { Figure } from "./bench.ts";
import { openProfile } from "./meters/browser-profile.ts";
import { median } from "./meters/median.ts";

/** What a search costs with 10,000 loaded segments. */
export async function measureFind(url: string): Promise<Figure[]> {
  const profile = await openProfile(url);
  const page = await profile.context.newPage();
  await openMainThread(page);
  await send(page, "[mock:text-only,5]");
  await waitForSavedReply(page);
  const [indexing, ...later] = await page.evaluate(searchTimes);
  await profile.close();
  const hitsMs = median(later.map(({ total }) => total));
  const taskMs = indexing?.longest ?? Number.NaN;
  return [
    { name: "First hits among 10,000 indexed segments", value: hitsMs, limit: 20, unit: " ms" },
    { name: "The longest task while they are indexed", value: taskMs, limit: 50, unit: " ms" },
  ];
}

/** Runs in the page. Each query stands in one of the oldest messages, so all are gone through. */
async function searchTimes() {
  const tab = window.__TOVANE_RUNTIME__?.panes.chat.tab;
  const view = tab?.content?.view;
  const reply = view?.messages.at(-1);
  if (!tab || !view || !reply) throw new Error("The page shows no reply");
  const value = Array.from({ length: 10_000 }, (_, index) => ({
    ...reply,
    id: `reply-${index}`,
    segments: [{ type: "text", content: `**word${index}** ${"and some more ".repeat(20)}` }],
  }));
  // An own property of this view takes the place of what it would list itself. It is not writable,
  // so the 10,000 stay for all rounds.
  Object.defineProperty(view, "visibleMessages", { value });
  tab.openFind();
  const times = [];
  for (let round = 0; round < 8; round++) {
    const startedAt = performance.now();
    let lastAt = startedAt;
    let longest = 0;
    // The " and" makes the phrase fit one message: "word3 and" is in the text of word3, but not in
    // that of word30.
    tab.find.setQuery(`word${round} and`);
    while (tab.find.totalMatches === 0) {
      // Lets other tasks run. The time between two wakings holds what ran in between, so the
      // longest gap stands for the longest task, with the timer's own delay in it.
      await new Promise((resolve) => setTimeout(resolve));
      longest = Math.max(longest, performance.now() - lastAt);
      lastAt = performance.now();
    }
    times.push({ total: lastAt - startedAt, longest });
    // The loop above waits for the count to leave zero, so the hits of this round have to go
    // before the next.
    tab.find.setQuery("");
  }
  return times;
}
