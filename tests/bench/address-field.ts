/*
 * Measures what typing a letter into the desktop program's address field costs: script time with a
 * small and a large history, frames until the suggestion shows, calls to the shell, and views
 * drawn elsewhere. The field and its list live in two different pages, so each is observed on its
 * own and the results are joined by the typed text. Order matters: the account is filled step by
 * step, script time is measured first, and only then is the page reloaded with the render counter.
 */
import type { Page } from "playwright-core";
import { signIn } from "#platform/service/sync/testing.ts";
import { DesktopProgram } from "../helpers/desktop-program.ts";
import { panelsOf } from "../helpers/page/panels.ts";
import { emptyThread } from "../helpers/page/thread-pane.ts";
import type { ServiceProcess } from "../helpers/service-process.ts";
import type { Figure } from "./bench.ts";
import { bookmarkRows, uploadBookmarks } from "./meters/bookmark-rows.ts";
import { chromiumTraffic } from "./meters/chromium-traffic.ts";
import { rememberPages, waitForPages } from "./meters/history-rows.ts";
import { watchScriptTime } from "./meters/page-meters.ts";
import { countRenders, type Fiber } from "./meters/render-count.ts";

/**
 * Both kinds grow a hundredfold from here to the next line, so a cost that rose in step with them
 * would far exceed the limit of 2.
 */
const few = { pages: 200, bookmarks: 20 };
const many = { pages: 20_000, bookmarks: 2000 };
/** All pages and bookmarks have it in their names. */
const text = "page";
const rounds = 10;
/** Behind an address, for which nobody else is asked. */
const letters = "abcdefghijklmnopqrst".repeat(5);
const mostFrames = 3;

declare global {
  interface Window {
    /** When the field had each text, and in which frame the list showed it. */
    benchTexts: Map<string, number>;
    benchFrameTimes: number[];
    /** How many views were drawn beside the address field. */
    benchOthers: number;
  }
}

/** What a letter costs in the address field, also of somebody who has seen and kept much. */
export async function measureAddressField({ url, data }: ServiceProcess): Promise<Figure[]> {
  const program = new DesktopProgram(url, data);
  const traffic = chromiumTraffic(program);
  try {
    const email = await program.storeAccount();
    const user = await signIn(url, email.replace(/@.*/, ""));
    const page = await program.start();
    await emptyThread(page).waitFor();
    await page.evaluate(
      (address) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url: address }),
      `http://one.localhost:${new URL(url).port}/dark`,
    );
    // Adds only the rows between the two sizes, so calls must follow one another: 0 to 200 pages,
    // then 200 to 20,000. It measures once the page itself holds the new totals, not merely after
    // the upload.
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
    const ratio = (await costAfter(few, many)) / cheap;

    await page.addInitScript("globalThis.__name = (value) => value");
    // Init scripts take effect with the next document, so nothing is counted until the reload
    // below. The script times above are therefore free of the counter's own cost.
    await page.addInitScript(countRenders);
    // The driver's own reload would end the window.
    await page.evaluate(() => void setTimeout(() => location.reload()));
    await page.waitForFunction(() => window.benchRenders > 0);
    await waitForPages(page, many.pages);
    await page.getByRole("textbox", { name: "Address" }).fill("one.localhost:1/");
    const panels = await panelsOf(page);
    await panels.getByRole("option").first().waitFor();
    // The panels are a page of their own, already loaded, which the init scripts of the other page
    // do not reach.
    await panels.evaluate("globalThis.__name = (value) => value");
    await page.waitForTimeout(3000);
    const late = await countLateRows(page, panels);
    const [calls, drawn] = await countCalls(page, traffic);
    return [
      {
        name: `Letters of ${letters.length} whose suggestions come later than ${mostFrames} frames after them`,
        value: late,
        limit: letters.length * 0.05,
      },
      { name: "Calls to the shell for a letter of an address", value: calls, limit: 1 },
      { name: "Views drawn for it outside the address field", value: drawn, limit: 0 },
      {
        name: `Script of a letter among ${many.pages} pages to that among ${few.pages}`,
        value: ratio,
        limit: 2,
      },
    ];
  } finally {
    await program.remove();
  }
}

/** In frames of the page that draws the list: a busy machine has fewer of them. */
async function countLateRows(page: Page, panels: Page): Promise<number> {
  const field = page.getByRole("textbox", { name: "Address" });
  await field.evaluate((input: HTMLInputElement) => {
    window.benchTexts = new Map();
    // Each page's performance.now() starts at its own origin. Adding timeOrigin makes these times
    // comparable with the frame times of the panels page.
    input.addEventListener("input", () =>
      window.benchTexts.set(input.value, performance.timeOrigin + performance.now()),
    );
  });
  await panels.evaluate(() => {
    window.benchTexts = new Map();
    window.benchFrameTimes = [];
    const look = () => {
      window.benchFrameTimes.push(performance.timeOrigin + performance.now());
      const [shown = ""] = document.querySelector("[role=option]")?.textContent?.split(" - ") ?? [];
      // Only the first frame that shows a text counts. Frames are numbered from 1, as the length
      // is read after the push.
      if (!window.benchTexts.has(shown)) {
        window.benchTexts.set(shown, window.benchFrameTimes.length);
      }
      requestAnimationFrame(look);
    };
    look();
  });
  await field.pressSequentially(letters, { delay: 100 });
  await page.waitForTimeout(500);
  const typed = await page.evaluate(() => [...window.benchTexts]);
  const [shown, frames] = await panels.evaluate(
    () => [[...window.benchTexts], window.benchFrameTimes] as const,
  );
  if (typed.length < letters.length) throw new Error("Not typed");
  const shownIn = new Map(shown);
  return typed.filter(([text, at]) => {
    // The index equals the number of frames up to the keystroke. With 10 before it, a text first
    // shown in frame 13 gives 13 - 10 = 3 and is in time, while frame 14 is late. A text that
    // never showed counts as infinitely late.
    const before = frames.findIndex((frame) => frame > at);
    return (shownIn.get(text) ?? Number.POSITIVE_INFINITY) - before > mostFrames;
  }).length;
}

/** For each letter. */
async function countCalls(
  page: Page,
  traffic: ReturnType<typeof chromiumTraffic>,
): Promise<[calls: number, drawn: number]> {
  const field = page.getByRole("textbox", { name: "Address" });
  await field.evaluate((input) => {
    const box = input.closest("[data-focused]");
    window.benchOthers = 0;
    window.onViewDrawn = (_, fiber) => {
      let above: Fiber | null = fiber.return;
      // A component has no element of its own, so the climb goes on to the nearest ancestor that
      // is one. The view counts as outside when the field's box does not contain that element.
      while (above && !(above.stateNode instanceof Element)) above = above.return;
      if (!box?.contains(above?.stateNode as Element)) window.benchOthers++;
    };
  });
  const { calls } = await traffic.during(() => field.pressSequentially(letters, { delay: 20 }));
  const drawn = await page.evaluate(() => window.benchOthers);
  // Zero calls would pass the limit although no suggestions had been fetched.
  if (calls === 0) throw new Error("The list has not changed");
  return [calls / letters.length, drawn / letters.length];
}

async function scriptOfLetter(page: Page): Promise<number> {
  const field = page.getByRole("textbox", { name: "Address" });
  const type = async () => {
    await field.fill("");
    await field.pressSequentially(text, { delay: 50 });
  };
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
  // The quickest of the 10 rounds is the least disturbed by other work. It is divided by the 4
  // letters of "page", and the cost of emptying the field is part of it.
  return Math.min(...costs) / text.length;
}

/**
 * Runs in the page and looks at the first browser tab among all panes. Without such a tab the
 * result is undefined, and the caller types again.
 */
function hasBoth() {
  const panes = window.__TOVANE_RUNTIME__?.panes.all ?? [];
  const [tab] = panes.flatMap(({ tabs }) => tabs.tabsOfType("browser"));
  const kinds = tab?.unifiedSuggestions.map(({ kind }) => kind);
  return kinds?.includes("history") && kinds.includes("bookmark");
}
