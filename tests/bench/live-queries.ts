import type { Page } from "playwright-core";
import { signIn } from "#platform/service/sync/testing.ts";
import { SYNC_SCHEMA } from "#shared/sync/schema.ts";
import type { Figure } from "./bench.ts";
import { openProfile } from "./meters/browser-profile.ts";

declare global {
  interface Window {
    /** When each bookmark came with a live query, in milliseconds since 1970. */
    benchSeen: Map<unknown, number>;
    benchQueryRuns: number;
    benchLongestWaitMs: number;
  }
}

/** A frame, in whole milliseconds. */
const frameMs = 16;

/** How fast a change shows in the windows of a browser, and how long a crash of one holds up the others. */
export async function measureLiveQueries(url: string): Promise<Figure[]> {
  const profile = await openProfile(url);
  try {
    await signIn(url, "writer");
    const first = await profile.openAs("writer");
    const second = await profile.openAs("writer");
    await Promise.all([first, second].map(watchBookmarks));
    const written = await writeBookmarks(first);
    const [here, there] = await Promise.all([first, second].map((page) => delays(page, written)));

    await openQueries(first);
    await writeBookmarks(first, 1);
    const runs = await first.evaluate(() => window.benchQueryRuns);

    return [
      {
        name: "From a write to the live query",
        value: here as number,
        limit: frameMs,
        unit: " ms",
      },
      {
        name: "The same in another window",
        value: there as number,
        limit: 2 * frameMs,
        unit: " ms",
      },
      { name: "Live queries read again, of 200 with 5 concerned", value: runs, limit: 5 },
      { name: "Standstill by a crash", value: await crash(first, second), limit: 500, unit: " ms" },
    ];
  } finally {
    await profile.close();
  }
}

async function watchBookmarks(page: Page) {
  await page.evaluate(async () => {
    window.benchSeen = new Map();
    const sql = "SELECT id FROM bookmarks ORDER BY position DESC LIMIT 50";
    const note = (rows: { id?: unknown }[]) => {
      const now = performance.timeOrigin + performance.now();
      for (const { id } of rows) if (!window.benchSeen.has(id)) window.benchSeen.set(id, now);
    };
    window.__TOVANE_RUNTIME__?.db.watchRows(sql, [], note, (deliver) => deliver());
  });
}

/** Writes one after the other, with a pause, and answers when each write had its answer. */
function writeBookmarks(page: Page, count = 200): Promise<[string, number][]> {
  return page.evaluate(async (amount) => {
    const { db } = window.__TOVANE_RUNTIME__ ?? {};
    const [member] =
      (await db?.getAll("SELECT user_id, space_id FROM user_space_memberships")) ?? [];
    const written: [string, number][] = [];
    for (let position = 0; position < amount; position++) {
      const id = crypto.randomUUID();
      const place = { kind: "url", title: "New", position, date_added: 0 };
      await db?.insert("bookmarks", { id, ...member, ...place });
      written.push([id, performance.timeOrigin + performance.now()]);
      await new Promise((resolve) => setTimeout(resolve, 20));
    }
    return written;
  }, count);
}

/** The 95th percentile of the time from the answer of a write to its result. */
function delays(page: Page, written: [string, number][]): Promise<number> {
  return page.evaluate((writes) => {
    const times = writes.map(([id, at]) =>
      Math.max(0, (window.benchSeen.get(id) ?? Infinity) - at),
    );
    return times.sort((a, b) => a - b)[Math.floor(times.length * 0.95)] as number;
  }, written);
}

/** Opens 200 live queries, five of which read the table that is written next. */
async function openQueries(page: Page) {
  const others = Object.keys(SYNC_SCHEMA).filter((table) => table !== "bookmarks");
  const tables = Array.from({ length: 200 }, (_, index) =>
    index < 5 ? "bookmarks" : (others[index % others.length] as string),
  );
  await page.evaluate(async (names) => {
    const { engine } = window.__TOVANE_RUNTIME__?.db ?? {};
    const firstResults = names.map(
      (name, index) =>
        new Promise<void>((resolve) => {
          const onResult = () => {
            window.benchQueryRuns++;
            resolve();
          };
          engine?.watch(`SELECT count(*) FROM ${name} WHERE id <> ?`, [index], { onResult });
        }),
    );
    await Promise.all(firstResults);
    window.benchQueryRuns = 0;
  }, tables);
}

/** The longest wait for a read in one window while the other, which hosts the file, crashes. */
async function crash(host: Page, other: Page): Promise<number> {
  const reading = other.evaluate(async () => {
    const endsAt = performance.now() + 3000;
    window.benchLongestWaitMs = 0;
    for (let last = performance.now(); last < endsAt; ) {
      await window.__TOVANE_RUNTIME__?.db.getAll("SELECT id FROM bookmarks LIMIT 1");
      const now = performance.now();
      window.benchLongestWaitMs = Math.max(window.benchLongestWaitMs, now - last);
      last = now;
    }
    return window.benchLongestWaitMs;
  });
  host.goto("chrome://crash").catch(() => {});
  return reading;
}
