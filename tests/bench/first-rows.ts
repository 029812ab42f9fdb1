import type { Page } from "playwright-core";
import { signIn } from "#platform/service/sync/testing.ts";
import type { Figure } from "./bench.ts";
import { bookmarkRows, uploadBookmarks } from "./meters/bookmark-rows.ts";
import { type BrowserProfile, openProfile } from "./meters/browser-profile.ts";
import { median } from "./meters/median.ts";

declare global {
  interface Window {
    benchFirstRowsMs?: number;
  }
}

const loads = 15;

/** Whether a large database opens as fast as a small one, up to the first rows on the screen. */
export async function measureFirstRows(url: string): Promise<Figure[]> {
  // A reload opens the account that its browser has used last, so each has a browser of its own.
  const profiles: BrowserProfile[] = [];
  try {
    const sizes = { "few-rows": 100, "many-rows": 100_000 };
    const pages: Page[] = [];
    for (const [name, size] of Object.entries(sizes)) {
      const user = await signIn(url, name);
      await uploadBookmarks(user, bookmarkRows(user, 0, size));
      const profile = await openProfile(url);
      profiles.push(profile);
      const page = await profile.openAs(name);
      await page.addInitScript(drawFirstRows, user.userId);
      pages.push(page);
    }
    const times: number[][] = pages.map(() => []);
    // In turns, so that whatever else the machine does hits both.
    for (let load = 0; load < loads; load++) {
      for (const [index, page] of pages.entries()) {
        await page.reload();
        const drawn = await page.waitForFunction(() => window.benchFirstRowsMs);
        times[index]?.push((await drawn.jsonValue()) as number);
      }
    }
    const [few, many] = times.map(median) as [number, number];
    return [{ name: "First rows of 100,000 to those of 100", value: many / few, limit: 1.3 }];
  } finally {
    for (const profile of profiles) await profile.close();
  }
}

/** Runs in the page before its own scripts: shows 50 rows as soon as there is a database. */
function drawFirstRows(userId: string) {
  let runtime: Window["__TOVANE_RUNTIME__"];
  Object.defineProperty(window, "__TOVANE_RUNTIME__", {
    get: () => runtime,
    set(value: NonNullable<typeof runtime>) {
      runtime = value;
      const startedAt = performance.now();
      const draw = (rows: { title?: unknown }[]) => {
        if (rows.length < 50 || window.benchFirstRowsMs) return;
        document.body.append(...rows.map(({ title }) => `${title}\n`));
        requestAnimationFrame(() => {
          window.benchFirstRowsMs = performance.now() - startedAt;
        });
      };
      const sql = "SELECT * FROM bookmarks WHERE user_id = ? ORDER BY updated_at DESC LIMIT 50";
      // The runtime makes its database right after it has published itself.
      queueMicrotask(() => value.db.watchRows(sql, [userId], draw, (deliver) => deliver()));
    },
  });
}
