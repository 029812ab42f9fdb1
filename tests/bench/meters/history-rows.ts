/*
 * Fills a user's browsing history at the service and waits until a page has received it. The rows
 * are uploaded in batches, one after the other, and the wait then compares the page's own count of
 * addresses with the wanted one.
 */
import type { Page } from "playwright-core";
import type { TestUser } from "#platform/service/sync/testing.ts";

const dayMs = 86_400_000;

/** As another device has seen them, over some months. */
export async function rememberPages(
  { spaceId, upload, userId }: TestUser,
  from: number,
  to: number,
) {
  const batch = 2000;
  for (let start = from; start < to; start += batch) {
    const count = Math.min(batch, to - start);
    const pages = Array.from({ length: count }, (_, index) => {
      const n = start + index;
      // Spreads the visits over 90 days: 0 lies one day back, 89 lies 90 days back, and 90 starts
      // again at one.
      const last_visit_time = Date.now() - ((n % 90) + 1) * dayMs;
      const seen = { visit_count: 1 + (n % 7), typed_count: n % 2, hidden: 0, last_visit_time };
      const data = { ...seen, url: `https://page-${n}.example/`, title: `Page ${n}` };
      const owner = { space_id: spaceId, user_id: userId };
      const id = crypto.randomUUID();
      return { table: "browser_history_urls", op: "PUT", id, data: { ...data, ...owner } } as const;
    });
    await upload(pages);
  }
}

/**
 * Until the runtime exists the count is NaN, which is never large enough, so the wait goes on.
 */
export function waitForPages(page: Page, count: number) {
  return page.waitForFunction(
    (wanted) => Number(window.__TOVANE_RUNTIME__?.browserHistory.totalUrlCount) >= wanted,
    count,
    { polling: 500, timeout: 120_000 },
  );
}
