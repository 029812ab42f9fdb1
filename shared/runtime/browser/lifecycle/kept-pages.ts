import { when } from "mobx";
import { deleteKeptPage, selectKeptPage, writeKeptPage } from "../../../sync/queries/kept-pages.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { writeAll } from "../../ground/db/sql-writer.ts";
import { waitAtMost } from "../../ground/db/time-limit.ts";
import type { KeptPage } from "../page-scripts/page-forms.ts";
import { giveBackScript, keepPageScript } from "../page-scripts/signals-script.ts";

const keptPageCapKB = 100;

/** A page that does not answer by then stands still, and has nothing to tell. */
const answerMs = 10_000;

/** The user already holds the tab. */
const packingMs = 1000;

/** So long a page may take to come to the address that something was kept of, by way of others. */
export const arrivalMs = 30_000;

/** What the user would miss if the page were opened anew. Null for one that hangs. */
async function readPage(
  { browser }: Pick<AppRuntime, "browser">,
  browserTabId: string,
  longestMs = answerMs,
): Promise<KeptPage | null> {
  const answer = await waitAtMost(longestMs, browser.executeJS(browserTabId, keepPageScript));
  return answer.isLate ? null : (answer.value as KeptPage);
}

/** For a page that is about to leave its window. Of one that is not loaded, or hangs, it is what was kept last. */
export async function packPage(
  runtime: Pick<AppRuntime, "browser" | "db">,
  browserTabId: string,
): Promise<KeptPage | null> {
  const isLive = runtime.browser.hasLiveView(browserTabId);
  const page = isLive && (await readPage(runtime, browserTabId, packingMs).catch(() => null));
  return page || findKeptPage(runtime, browserTabId);
}

/** Notes that for when the page is opened again. */
export async function keepPage(
  runtime: Pick<AppRuntime, "browser" | "db">,
  browserTabId: string,
): Promise<KeptPage | null> {
  const page = await readPage(runtime, browserTabId);
  const kept = page && capKeptPage(page);
  if (kept) await storePage(runtime, browserTabId, kept);
  return kept;
}

/** Has a page that comes from another window be as it was there. Of a private one nothing is stored. */
export async function takeOverPage(
  runtime: AppRuntime,
  browserTabId: string,
  kept: KeptPage,
): Promise<void> {
  const page = runtime.browser.viewTabs.get(browserTabId);
  if (!page) return;
  if (!page.incognito) await storePage(runtime, browserTabId, kept);
  await when(() => page.isLive);
  if (page.incognito) await enterKept(runtime, browserTabId, kept);
  else await giveBackPage(runtime, browserTabId);
}

async function storePage(
  { db }: Pick<AppRuntime, "db">,
  browserTabId: string,
  { url, scrollY: scroll_y, focused: active_element_selector, fields }: KeptPage,
): Promise<void> {
  const row = { url, scroll_y, active_element_selector, form_values: JSON.stringify(fields) };
  await writeAll(db, writeKeptPage(browserTabId, row, Date.now()));
}

/**
 * Once, and only to the address that it came from. Resolves when the page is as it was. That may crash again before it has
 * told of its fields, so what is in them stays kept.
 */
export async function giveBackPage(runtime: AppRuntime, browserTabId: string): Promise<void> {
  const kept = await findKeptPage(runtime, browserTabId);
  if (!kept || !(await enterKept(runtime, browserTabId, kept))) return;
  const page = await readPage(runtime, browserTabId);
  if (page?.fields.length === 0) await forgetKeptPage(runtime, browserTabId);
}

async function findKeptPage(
  { db }: Pick<AppRuntime, "db">,
  browserTabId: string,
): Promise<KeptPage | null> {
  const [row] = await db.getAll(...selectKeptPage(browserTabId));
  if (!row) return null;
  return {
    url: String(row.url),
    scrollY: Number(row.scroll_y),
    fields: JSON.parse(String(row.form_values)),
    focused: row.active_element_selector as string | null,
  };
}

/** False when it is to be tried again the next time. */
async function enterKept(
  { browser }: AppRuntime,
  browserTabId: string,
  kept: KeptPage,
): Promise<boolean> {
  const page = browser.viewTabs.get(browserTabId);
  if (!page) return false;
  const script = giveBackScript(kept);
  const giveUpAt = Date.now() + arrivalMs;
  // What shows at first may be an empty document, or the way there.
  for (;;) {
    const { navigationGeneration } = page;
    if ((await browser.executeJS(browserTabId, script).catch(() => false)) === true) return true;
    const hasChanged = () =>
      page.navigationGeneration !== navigationGeneration || page.failure !== null;
    const timeout = Math.max(0, giveUpAt - Date.now());
    const isLate = await when(hasChanged, { timeout }).then(
      () => false,
      () => true,
    );
    // Without a network it waits for the next time.
    if (page.failure) return false;
    if (isLate) return true;
  }
}

export async function forgetKeptPage(
  { db }: Pick<AppRuntime, "db">,
  browserTabId: string,
): Promise<void> {
  await writeAll(db, deleteKeptPage(browserTabId));
}

/** What is largest is left out first, so that as many fields as possible stay. */
export function capKeptPage(page: KeptPage): KeptPage {
  const sizeOf = (value: unknown) => new TextEncoder().encode(JSON.stringify(value)).length;
  const largestFirst = page.fields.toSorted((a, b) => sizeOf(b.value) - sizeOf(a.value));
  let kept = page;
  for (const largest of largestFirst) {
    if (sizeOf(kept) <= keptPageCapKB * 1024) break;
    kept = { ...kept, fields: kept.fields.filter((field) => field !== largest) };
  }
  return kept;
}
