/*
 * Measures the tab of a running app from several sides: how soon its page shows as against a plain
 * load of the same page, how often it loads while files are saved, how it comes back from
 * "Manage", and what a new line costs in its log. One signed-in browser serves for all of it, and
 * the steps build on each other, since the app is made once and its tab is left open for the next
 * step. Functions that run in the page leave their results on `window`, where a later call fetches
 * them.
 */
import type { Page } from "playwright-core";
import { signIn } from "#platform/service/sync/testing.ts";
import { ask } from "#platform/service/test-requests.ts";
import { appLink, askForApp } from "../helpers/page/sample-app.ts";
import { openSignedIn } from "../helpers/page/sign-in.ts";
import { button } from "../helpers/page/thread-pane.ts";
import type { Figure } from "./bench.ts";
import { openProfile } from "./meters/browser-profile.ts";
import { median } from "./meters/median.ts";
import { countRenders } from "./meters/render-count.ts";

const rounds = 11;
const savedFiles = 50;

/** More than a log shows, so that each new line takes the place of an old one. */
const chattyProcess = `
  for (let count = 0; count < 500; count++) console.log("Line", count);
  setInterval(() => console.log("One more line"), 100);`;

declare global {
  interface Window {
    benchLines: { added: number; drawnAgain: number };
    benchFrames: number;
  }
}

/** How soon the page of a running app shows in its tab, and what new files and lines of a log cost. */
export async function measureAppTab(url: string): Promise<Figure[]> {
  const user = await signIn(url, "app-builder");
  const profile = await openProfile(url);
  try {
    const page = await profile.openAs("app-builder");
    const appId = await askForApp(page);
    // Looked up before the tab is first opened. The code counts as coming with the tab if it is
    // missing here and present afterwards.
    const isEarly = await hasTabCode(page);
    await appLink(page).click();
    const frame = page.locator("iframe[title='App preview'][aria-hidden=false]");
    await frame.waitFor();
    const comesWithTab = !isEarly && (await hasTabCode(page));
    // The wait has to be there before the click, or the new page could open unheard.
    const [alone] = await Promise.all([
      profile.context.waitForEvent("page"),
      page.getByRole("button", { name: "Open in browser" }).click(),
    ]);
    await alone.waitForLoadState();

    const ratios: number[] = [];
    while (ratios.length < rounds) {
      // Browsers slow down pages in the background, so each page is in front while it is timed.
      await alone.bringToFront();
      const loadMs = await loadTime(alone);
      await page.bringToFront();
      await page.getByRole("tab").press("Delete");
      // A frame left from the round before would end the wait for the new one at once.
      await frame.waitFor({ state: "detached" });
      await page.waitForTimeout(500);
      // Has to come before the click, whose time it takes. If the tab shows after 300 ms and the
      // page alone loads in 200 ms, the ratio is 1.5.
      await page.evaluate(noteFirstPage);
      await appLink(page).click();
      await frame.waitFor();
      const shownMs = await page.evaluate(() => Reflect.get(window, "pageShownAfter") as number);
      ratios.push(shownMs / loadMs);
    }
    await alone.close();

    let loads = 0;
    // Set once the rounds are over, so that their loads aren't counted.
    page.on("framenavigated", () => loads++);
    await button(page, "Manage").click();
    await page.evaluate(countFramesToPage);
    await button(page, "Preview").click();
    await page.waitForFunction(() => window.benchFrames > 0);
    const backFrames = await page.evaluate(() => window.benchFrames);
    // Keeps the loads of the way to "Manage" and back, since the same counter starts again for the
    // saved files.
    const backLoads = loads;
    loads = 0;

    const write = `POST /spaces/${user.spaceId}/containers/${appId}/write`;
    await Promise.all(
      Array.from({ length: savedFiles }, async (_, number) => {
        // Spreads the files over a second: number 25 is saved after 500 ms.
        await page.waitForTimeout((number * 1000) / savedFiles);
        const file = { path: "components/board/style.css", content: `/* ${number} */` };
        await ask(url, write, file, user.token);
      }),
    );
    // Gives loads that follow the last file the time to happen.
    await page.waitForTimeout(3000);
    const path = "components/sync/main.ts";
    await ask(url, write, { path, content: chattyProcess }, user.token);
    // A fresh page, because drawing is counted by a script that has to be there before the
    // document loads.
    const drawnRows = await rowsDrawnForLine(await profile.context.newPage());
    return [
      { name: "An app's page in its tab, as against alone", value: median(ratios), limit: 2 },
      { name: `Loads of the page for ${savedFiles} files within a second`, value: loads, limit: 3 },
      { name: 'Frames until it is back from "Manage"', value: backFrames, limit: 1 },
      { name: "Loads of the page on this way", value: backLoads, limit: 0 },
      { name: "Rows drawn for a new line of a log", value: drawnRows, limit: 1 },
      { name: "Starts that load the code of the tab", value: Number(!comesWithTab), limit: 0 },
    ];
  } finally {
    await profile.close();
  }
}

function loadTime(page: Page): Promise<number> {
  return page.reload().then(() =>
    page.evaluate(() => {
      // The time counts from the start of the navigation, so it needs no clock of its own.
      const [navigation] = performance.getEntriesByType("navigation");
      return (navigation as PerformanceNavigationTiming).loadEventStart;
    }),
  );
}

/** In the page: from the next press on, until an app shows. */
function noteFirstPage() {
  const note = () => {
    const pressedAt = performance.now();
    const observer = new MutationObserver(() => {
      if (!document.querySelector("iframe[title='App preview'][aria-hidden=false]")) return;
      Reflect.set(window, "pageShownAfter", performance.now() - pressedAt);
      observer.disconnect();
    });
    // Attributes are watched too, because a frame that is already there can show by a change of
    // `aria-hidden` alone.
    observer.observe(document.body, { subtree: true, childList: true, attributes: true });
  };
  // Capturing on the document comes before the handlers of the link, so their work is part of the
  // time.
  document.addEventListener("click", note, { capture: true, once: true });
}

function hasTabCode(page: Page): Promise<boolean> {
  return page.evaluate(() =>
    performance.getEntriesByType("resource").some(({ name }) => name.includes("/app-tab-view-")),
  );
}

/** In the page: from the next press on, until the app shows. */
function countFramesToPage() {
  window.benchFrames = 0;
  const count = (frames: number) => {
    const frame = document.querySelector("iframe[title='App preview'][aria-hidden=false]");
    // The frame can stay in the document while it is hidden by its style, so finding it isn't
    // enough. Seen at the first frame after the press it gives 1, at the next 2.
    if (frame?.checkVisibility({ visibilityProperty: true })) window.benchFrames = frames;
    else requestAnimationFrame(() => count(frames + 1));
  };
  const begin = () => requestAnimationFrame(() => count(1));
  document.addEventListener("click", begin, { capture: true, once: true });
}

async function rowsDrawnForLine(page: Page): Promise<number> {
  await page.addInitScript(countRenders);
  await openSignedIn(page);
  await appLink(page).click();
  await button(page, "Manage").click();
  await button(page, "Contents").click();
  const card = page.getByRole("group", { name: "Sync", exact: true });
  await card.getByRole("button", { name: "View logs" }).click();
  // This line is printed after the 500 others, so the log has had its first rush.
  await page.locator("[data-stream]", { hasText: "One more line" }).first().waitFor();
  await page.evaluate(() => {
    window.benchLines = { added: 0, drawnAgain: 0 };
    const log = document.querySelector("[data-app-logs]") as HTMLElement;
    new MutationObserver((changes) => {
      for (const node of changes.flatMap(({ addedNodes }) => [...addedNodes])) {
        if (!(node instanceof HTMLElement)) continue;
        // A line, or the first of the next hundred in a block of their own.
        const inside = node.querySelectorAll("[data-stream]").length;
        window.benchLines.added += node.matches("[data-stream]") ? 1 : inside;
      }
    }).observe(log, { childList: true, subtree: true });
    // Views are told apart by their props: those with `activeFindMatch` are counted.
    window.onViewDrawn = (props) => {
      if ("activeFindMatch" in props) window.benchLines.drawnAgain++;
    };
  });
  // One line comes every 100 ms, so this takes about three seconds. With 30 lines added, 0 further
  // drawings give 1 and 30 give 2.
  await page.waitForFunction(() => window.benchLines.added >= 30);
  const { added, drawnAgain } = await page.evaluate(() => window.benchLines);
  return (added + drawnAgain) / added;
}
