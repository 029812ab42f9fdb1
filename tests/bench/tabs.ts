/*
 * Keeps two browser profiles of one account side by side, the first with one stored chat and one
 * file, the second with 60 chats and 40 work tabs. Both reload in turns, and the medians of their
 * times give the ratio. Only the second page is then used for switches between tabs and a drag of
 * the divider. The order matters: focus is disabled after the switches that include it, and the
 * drag comes last because it reloads the page. The functions at the end are handed to the browser,
 * so they can use only their arguments and the page's globals.
 */
import type { Page } from "playwright-core";
import { signIn } from "#platform/service/sync/testing.ts";
import type { TabConfig } from "#shared/types/tab-config.ts";
import type { Figure } from "./bench.ts";
import { type BrowserProfile, openProfile } from "./meters/browser-profile.ts";
import { median } from "./meters/median.ts";
import { idleScriptMs, watchScriptTime } from "./meters/page-meters.ts";
import { makeThread, post } from "./meters/remote-threads.ts";
import { countRenders, rendersOf } from "./meters/render-count.ts";

declare global {
  interface Window {
    benchReadableMs?: number;
    benchMounted: number;
  }
}

const loads = 15;
const switches = 20;
const switchMs = 250;
/**
 * Text that the chat pane has to contain before a reload counts as readable.
 */
const lastWords = "answer 9";

/** Whether 40 work tabs and 60 visited chats slow down a reload, and what a switch between tabs costs. */
export async function measureTabs(url: string): Promise<Figure[]> {
  const user = await signIn(url, "collector");
  const { spaceId, userId } = user;
  const threads: TabConfig[] = [];
  for (let count = 0; count < 70; count++) {
    threads.push({ type: "thread", threadId: await makeThread(url, user, 10) });
  }
  // Makes the folder of the files.
  await post(url, user, crypto.randomUUID(), "[mock:links]");

  const profiles: BrowserProfile[] = [];
  try {
    const pages: Page[] = [];
    // The order fixes the indexes: pages[0] has few tabs, pages[1] many.
    for (const hasMany of [false, true]) {
      const profile = await openProfile(url);
      profiles.push(profile);
      const page = await profile.openAs("collector");
      const containerId = await page.evaluate(findFolder);
      const files = Array.from({ length: 30 }, (_, index): TabConfig => {
        return { type: "file", spaceId, containerId, filePath: `docs/${index}.md` };
      });
      // Threads 60 to 69 and 30 files make 40 work tabs. Both variants end with the same file and
      // with thread 59, and storeTabs makes the last tab active, so both pages have the same
      // content to show.
      const work = hasMany ? [...threads.slice(60), ...files] : files.slice(-1);
      const chat = threads.slice(hasMany ? 0 : 59, 60);
      // Runs anew on each load, so every reload starts from the same stored tabs.
      await page.addInitScript(storeTabs, { scope: `tabs:user:${userId}:${spaceId}`, chat, work });
      await page.addInitScript(noteReadable, lastWords);
      pages.push(page);
    }
    const times: number[][] = pages.map(() => []);
    // In turns, so that whatever else the machine does hits both. The first load fetches the thread.
    for (let load = 0; load <= loads; load++) {
      for (const [index, page] of pages.entries()) {
        await page.reload();
        const drawn = await page.waitForFunction(() => window.benchReadableMs);
        if (load > 0) times[index]?.push((await drawn.jsonValue()) as number);
        await page.waitForTimeout(1500);
      }
    }
    const [one, many] = times.map(median) as [number, number];
    const page = pages[1] as Page;
    // Work tabs 0 to 9 are threads, so these two ids are the files with index 10 and 20.
    const amongFiles = await timeSwitches(page, "work-20", "work-30");
    const amongThreads = await timeSwitches(page, "chat-58", "chat-59");
    // Lasts until the page reloads, which countDragRenders does.
    await page.evaluate(leaveKeyboard);
    const withoutKeyboard = await timeSwitches(page, "chat-58", "chat-59");
    const dragRenders = await countDragRenders(page);
    return [
      { name: "Views drawn while the divider is dragged", value: dragRenders, limit: 0 },
      { name: "A reload with 100 stored tabs to one with one", value: many / one, limit: 1.2 },
      { name: "Script of a switch between files", value: amongFiles.ms, limit: 8, unit: " ms" },
      {
        name: "Script of a switch between threads",
        value: withoutKeyboard.ms,
        limit: 8,
        unit: " ms",
      },
      {
        // `focus()` works out the style of the page up to three times, whatever listens to it.
        name: "The same, with the keyboard to the other message box",
        value: amongThreads.ms,
        limit: 12,
        unit: " ms",
      },
      {
        name: "Elements mounted by switches",
        value: amongFiles.mounted + amongThreads.mounted,
        limit: 0,
      },
    ];
  } finally {
    for (const profile of profiles) await profile.close();
  }
}

/** Counts all the script that a switch sets off, also what runs when its queries answer. */
async function timeSwitches(page: Page, ...tabIds: [string, string]) {
  const scriptMs = await watchScriptTime(page);
  const show = async (index: number, waitMs: number) => {
    // From a timer, since what the tools run themselves does not count as the page's script.
    await page.evaluate(
      (id) => void setTimeout(() => window.__TOVANE_RUNTIME__?.panes.activateTabById(id)),
      tabIds[index % 2] as string,
    );
    await page.waitForTimeout(waitMs);
  };
  // Shows both tabs once, so that what they mount the first time is neither timed nor counted. It
  // ends with the second tab, so the first timed switch is a real change.
  for (const index of [0, 1]) await show(index, 1500);
  const idleMs = await idleScriptMs(page, switchMs);
  await page.evaluate(countMounts);
  const samples: number[] = [];
  for (let index = 0; index < switches; index++) {
    const before = await scriptMs();
    await show(index, switchMs);
    samples.push((await scriptMs()) - before);
  }
  return { ms: median(samples) - idleMs, mounted: await page.evaluate(() => window.benchMounted) };
}

async function countDragRenders(page: Page): Promise<number> {
  await page.addInitScript(countRenders);
  await page.reload();
  await page.locator("[data-chat-work-divider]").hover({ position: { x: 4, y: 300 } });
  // Until the page has loaded all that it does by itself.
  await page.waitForTimeout(3000);
  return rendersOf(page, async () => {
    await page.mouse.down();
    // Makes 60 small moves, first to x 850 and then to 620. The button stays down, as the page is
    // not used again.
    for (const x of [850, 620]) await page.mouse.move(x, 300, { steps: 30 });
  });
}

// What follows runs in the page.

async function findFolder(): Promise<string> {
  const sql = "SELECT id FROM drive_items WHERE name = 'Samples'";
  const [folder] = (await window.__TOVANE_RUNTIME__?.db.getAll(sql)) ?? [];
  // Without the id the file tabs would have no container, so the run stops here.
  if (!folder) throw new Error("The folder has not arrived.");
  return String(folder.id);
}

function storeTabs({ scope, ...panes }: { scope: string; chat: TabConfig[]; work: TabConfig[] }) {
  for (const [paneId, tabs] of Object.entries(panes)) {
    // Gives ids such as chat-59 and work-20, which the timed switches name.
    const tabIds = tabs.map((_, index) => `${paneId}-${index}`);
    // Lists all tabs as selected before, with the last one active.
    const list = { tabs, tabIds, activeTabId: tabIds.at(-1), selectionHistory: tabIds };
    sessionStorage.setItem(`${scope}:${paneId}`, JSON.stringify(list));
  }
  sessionStorage.setItem(`chat-pane:${scope}`, "");
  sessionStorage.setItem(`work-pane:${scope}`, '{"visible":true}');
}

function noteReadable(text: string) {
  const observer = new MutationObserver(() => {
    if (!document.querySelector("[data-chat-pane]")?.textContent?.includes(text)) return;
    // Only the first time counts; later changes of the text must not move it.
    observer.disconnect();
    // Waits for the next frame, in which the text can be drawn. The time counts from the start of
    // the navigation.
    requestAnimationFrame(() => {
      window.benchReadableMs = performance.now();
    });
  });
  observer.observe(document, { subtree: true, childList: true, characterData: true });
}

function leaveKeyboard() {
  HTMLElement.prototype.focus = () => {};
}

function countMounts() {
  window.benchMounted = 0;
  const observer = new MutationObserver((changes) => {
    const added = changes.flatMap(({ addedNodes }) => [...addedNodes]);
    // Counts the top element of each added piece, and only inside a tab; its descendants and bare
    // text nodes are left out.
    const inTabs = added.filter((node) => node instanceof Element && node.closest("[data-tab-id]"));
    window.benchMounted += inTabs.length;
  });
  observer.observe(document.body, { subtree: true, childList: true });
}
