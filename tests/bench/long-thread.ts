import type { Page } from "playwright-core";
import { signIn } from "#platform/service/sync/testing.ts";
import type { Figure } from "./bench.ts";
import { openProfile } from "./meters/browser-profile.ts";
import { median } from "./meters/median.ts";
import { makeThread, openThread } from "./meters/remote-threads.ts";

const browsers = 5;
const openingsEach = 10;

/** Whether a thread of 10,000 messages feels like one of 20. */
export async function measureLongThread(url: string): Promise<Figure[]> {
  const user = await signIn(url, "historian");
  // Both end in a full page, so that they draw the same number of rows.
  const short = { id: await makeThread(url, user, 10), end: "answer 9" };
  const long = { id: await makeThread(url, user, 5000), end: "answer 4999" };
  const samples = {
    openShort: [] as number[],
    openLong: [] as number[],
    turnsRead: [] as number[],
    secondPage: [] as number[],
    fortiethPage: [] as number[],
    besideShort: [] as number[],
    besideLong: [] as number[],
  };

  // A new browser each time, to which the older pages come from the service.
  for (let round = 0; round < browsers; round++) {
    const profile = await openProfile(url);
    try {
      const page = await profile.openAs("historian");
      await page.setViewportSize({ width: 1280, height: 500 });
      await page.getByRole("textbox", { name: "Message" }).waitFor();
      for (let opening = 0; opening <= openingsEach; opening++) {
        const { ms: shortMs } = await openThread(page, short.id, short.end);
        const { ms, turnCount } = await openThread(page, long.id, long.end);
        if (opening === 0) continue;
        samples.openShort.push(shortMs);
        samples.openLong.push(ms);
        samples.turnsRead.push(turnCount);
      }
      const pageMs = await page.evaluate(timeOlderPages, 41);
      samples.secondPage.push(...pageMs.slice(0, 3));
      samples.fortiethPage.push(...pageMs.slice(-3));
      // The first changes of a database are slower than all later ones.
      await timeChanges(page, crypto.randomUUID());
      samples.besideLong.push(await timeChanges(page, crypto.randomUUID()));
      await openThread(page, short.id, short.end);
      samples.besideShort.push(await timeChanges(page, crypto.randomUUID()));
    } finally {
      await profile.close();
    }
  }

  const ratio = (a: number[], b: number[]) => median(a) / median(b);
  return [
    {
      name: "Opening 10,000 messages to 20",
      value: ratio(samples.openLong, samples.openShort),
      limit: 1.1,
    },
    {
      name: "Opening them from the device",
      value: median(samples.openLong),
      limit: 50,
      unit: " ms",
    },
    { name: "Turns read for that", value: Math.max(...samples.turnsRead), limit: 10 },
    {
      name: "The 40th older page to the second",
      value: ratio(samples.fortiethPage, samples.secondPage),
      limit: 1.5,
    },
    {
      name: "A change beside 42 open pages to beside one",
      value: ratio(samples.besideLong, samples.besideShort),
      limit: 1.2,
    },
  ];
}

/** Runs in the page: for each older page, the time until it is laid out. */
async function timeOlderPages(count: number): Promise<number[]> {
  const thread = window.__TOVANE_RUNTIME__?.panes.chat.tab?.content;
  const log = document.querySelector("[aria-hidden=false] [role=log]") as HTMLElement;
  const list = log.lastElementChild as HTMLElement;
  // A reader at the end would let the older pages go again.
  thread?.display.scroll.unpinFollow();
  const times: number[] = [];
  while (times.length < count) {
    await new Promise((resolve) => setTimeout(resolve, 50));
    const startedAt = performance.now();
    void thread?.history.loadOlder();
    await new Promise((resolve) => {
      new MutationObserver((_, observer) => resolve(observer.disconnect())).observe(list, {
        attributes: true,
      });
    });
    list.getBoundingClientRect();
    times.push(performance.now() - startedAt);
  }
  return times;
}

/** The time from a change in another thread until the database is free again. */
async function timeChanges(page: Page, threadId: string): Promise<number> {
  const times = await page.evaluate(async (id) => {
    const { db } = window.__TOVANE_RUNTIME__ as NonNullable<Window["__TOVANE_RUNTIME__"]>;
    // These rows are made up, and must not reach the service.
    await db.disconnect();
    const taken: number[] = [];
    for (let order = 0; order < 60; order++) {
      const startedAt = performance.now();
      const row = { id: crypto.randomUUID(), thread_id: id, message_id: id, type: "text", order };
      await db.execute(
        'INSERT INTO segments (id, thread_id, message_id, type, "order") VALUES (?, ?, ?, ?, ?)',
        Object.values(row),
      );
      for (let read = 0; read < 3; read++) await db.getAll("SELECT 1");
      taken.push(performance.now() - startedAt);
    }
    return taken;
  }, threadId);
  // Whatever else the machine does only adds to a time.
  return Math.min(...times);
}
