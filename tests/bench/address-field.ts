import type { Page } from "playwright-core";
import { signIn } from "#platform/service/sync/testing.ts";
import { DesktopProgram } from "../helpers/desktop-program.ts";
import { emptyThread } from "../helpers/page/thread-pane.ts";
import type { ServiceProcess } from "../helpers/service-process.ts";
import type { Figure } from "./bench.ts";
import { bookmarkRows, uploadBookmarks } from "./meters/bookmark-rows.ts";
import { rememberPages, waitForPages } from "./meters/history-rows.ts";
import { watchScriptTime } from "./meters/page-meters.ts";

const few = { pages: 200, bookmarks: 20 };
const many = { pages: 20_000, bookmarks: 2000 };
/** All pages and bookmarks have it in their names. */
const text = "page";
const rounds = 10;

declare global {
  interface Window {
    benchKinds?: string[];
  }
}

/** What a letter costs in the address field of somebody who has seen and kept much. */
export async function measureAddressField({ url, data }: ServiceProcess): Promise<Figure[]> {
  const program = new DesktopProgram(url, data);
  try {
    const email = await program.storeAccount();
    const user = await signIn(url, email.replace(/@.*/, ""));
    const page = await program.start();
    await emptyThread(page).waitFor();
    await page.evaluate(
      (address) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url: address }),
      `http://one.localhost:${new URL(url).port}/dark`,
    );
    const costAfter = async (from: typeof few, to: typeof few) => {
      await rememberPages(user, from.pages, to.pages);
      await uploadBookmarks(user, bookmarkRows(user, from.bookmarks, to.bookmarks));
      await waitForPages(page, to.pages);
      await page.waitForFunction(
        (count) => window.__TOVANE_RUNTIME__?.bookmarks.flatItems.length === count,
        to.bookmarks,
        { polling: 500 },
      );
      return scriptOfLetter(page);
    };
    const cheap = await costAfter({ pages: 0, bookmarks: 0 }, few);
    const value = (await costAfter(few, many)) / cheap;
    const name = `Script of a letter among ${many.pages} pages to that among ${few.pages}`;
    return [{ name, value, limit: 2 }];
  } finally {
    await program.remove();
  }
}

async function scriptOfLetter(page: Page): Promise<number> {
  const field = page.getByRole("textbox", { name: "Address" });
  const type = async () => {
    await field.fill("");
    await field.pressSequentially(text, { delay: 50 });
  };
  await field.evaluate(readRowsOfEachLetter);
  // Both are read when somebody begins to type.
  do await type();
  while (!(await page.evaluate(hasBoth)));
  const scriptMs = await watchScriptTime(page);
  const costs: number[] = [];
  for (let round = 0; round < rounds; round++) {
    const before = await scriptMs();
    await type();
    costs.push((await scriptMs()) - before);
  }
  return Math.min(...costs) / text.length;
}

const hasBoth = () => ["history", "bookmark"].every((kind) => window.benchKinds?.includes(kind));

/** As a list of them would, once the letter is there. Runs in the page. */
function readRowsOfEachLetter(field: Element) {
  if (window.benchKinds) return;
  window.benchKinds = [];
  field.addEventListener("input", () =>
    setTimeout(() => {
      const panes = window.__TOVANE_RUNTIME__?.panes.all ?? [];
      const [tab] = panes.flatMap(({ tabs }) => tabs.tabsOfType("browser"));
      window.benchKinds = tab?.unifiedSuggestions.map(({ kind }) => kind);
    }),
  );
}
