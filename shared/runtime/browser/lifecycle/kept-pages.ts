import { when } from "mobx";
import { deleteKeptPage, selectKeptPage, writeKeptPage } from "../../../sync/queries/kept-pages.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { writeAll } from "../../ground/db/sql-writer.ts";
import { waitAtMost } from "../../ground/db/time-limit.ts";
import type { KeptPage } from "./page-forms.ts";
import { giveBackScript, keepPageScript } from "./signals-script.ts";

const keptPageCapKB = 100;

/** A page that does not answer by then stands still, and has nothing to tell. */
const answerMs = 2000;

/** So long a page may take to come to the address that something was kept of, by way of others. */
const arrivalMs = 30_000;

/** Notes what the user would miss if the page were opened anew, here or in another window. Null for one that hangs. */
export async function keepPage(
  { browser, db }: Pick<AppRuntime, "browser" | "db">,
  browserTabId: string,
): Promise<KeptPage | null> {
  const answer = await waitAtMost(answerMs, browser.executeJS(browserTabId, keepPageScript));
  if (answer.isLate) return null;
  const kept = capKeptPage(answer.value as KeptPage);
  const { url, scrollY: scroll_y, focused: active_element_selector } = kept;
  const row = { url, scroll_y, active_element_selector, form_values: JSON.stringify(kept.fields) };
  await writeAll(db, writeKeptPage(browserTabId, row, Date.now()));
  return kept;
}

/** Once, and only to the address that it came from. Resolves when the page is as it was. */
export async function giveBackPage(runtime: AppRuntime, browserTabId: string): Promise<void> {
  const { browser, db } = runtime;
  const [row] = await db.getAll(...selectKeptPage(browserTabId));
  const page = browser.viewTabs.get(browserTabId);
  if (!row || !page) return;
  const script = giveBackScript({
    url: String(row.url),
    scrollY: Number(row.scroll_y),
    fields: JSON.parse(String(row.form_values)),
    focused: row.active_element_selector as string | null,
  });
  const giveUpAt = Date.now() + arrivalMs;
  // What shows at first may be an empty document, or the way there.
  for (;;) {
    const { navigationGeneration } = page;
    if ((await browser.executeJS(browserTabId, script).catch(() => false)) === true) break;
    const hasChanged = () =>
      page.navigationGeneration !== navigationGeneration || page.failure !== null;
    const timeout = Math.max(0, giveUpAt - Date.now());
    const isLate = await when(hasChanged, { timeout }).then(
      () => false,
      () => true,
    );
    // Without a network it waits for the next time.
    if (page.failure) return;
    if (isLate) break;
  }
  await forgetKeptPage(runtime, browserTabId);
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
