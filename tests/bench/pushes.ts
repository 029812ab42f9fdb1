/*
 * Renames a space 300 times through the service and counts how often the synced row reaches the
 * page before the pushed name is in its overlay. The page compares the two whenever the watched
 * row arrives and reports the answer to this process, which waits for it before the next rename.
 */
import type { Page } from "playwright-core";
import { signIn, type TestUser } from "#platform/service/sync/testing.ts";
import type { Figure } from "./bench.ts";
import { openProfile } from "./meters/browser-profile.ts";

const pushes = 300;

/** Whether what the service pushes is with the page before sync brings the row. */
export async function measurePushes(url: string): Promise<Figure[]> {
  const profile = await openProfile(url);
  try {
    const user = await signIn(url, "realtime");
    // Set up before the page opens, so that a quick answer to the subscription is not missed.
    const listening = profile.context.waitForEvent("response", (answer) =>
      answer.url().includes("/broadcast/subscribe"),
    );
    const [page] = await Promise.all([profile.openAs("realtime"), listening]);
    // 3 late changes of 300 are 1 %, which is just the limit.
    const late = (100 * (await countLatePushes(page, user))) / pushes;
    return [
      { name: "Changes that sync brings before their push", value: late, limit: 1, unit: " %" },
    ];
  } finally {
    await profile.close();
  }
}

/** Renames the space again and again, and looks at the overlay as each row arrives. */
async function countLatePushes(page: Page, { spaceId, upload }: TestUser): Promise<number> {
  // The page keeps one exposed function for the whole run, and nextRow swaps what it reports to.
  let report: (wasKnown: boolean) => void = () => {};
  await page.exposeFunction("reportRow", (wasKnown: boolean) => report(wasKnown));
  const nextRow = () =>
    new Promise<boolean>((resolve) => {
      report = resolve;
    });
  const firstRow = nextRow();
  await page.evaluate((id) => {
    const { db, instant } = window.__TOVANE_RUNTIME__ ?? {};
    const { reportRow } = window as unknown as { reportRow: typeof report };
    const onRows = ([row]: { name?: unknown }[]) =>
      reportRow(instant?.getOverlay("spaces", id, "name") === row?.name);
    db?.watchRows("SELECT name FROM spaces", [], onRows, (deliver) => deliver());
  }, spaceId);
  // The row as it is at the start says nothing about pushes, so its answer is dropped. It shows
  // that the watch is running.
  await firstRow;

  let late = 0;
  for (let number = 0; number < pushes; number++) {
    // Made before the upload, or a row that arrives during it would report to the promise of the
    // round before.
    const wasKnown = nextRow();
    await upload([{ table: "spaces", op: "PATCH", id: spaceId, data: { name: `No. ${number}` } }]);
    if (!(await wasKnown)) late++;
  }
  return late;
}
