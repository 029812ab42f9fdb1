/*
 * Loads one account with tabs and puts the strip through gestures, single changes of the store,
 * and a pointer that crosses it. Lost frames and script times come first, in a page without the
 * render counter, so that counting adds nothing to them. Then the counter is installed, the page
 * reloads, and the same changes are judged by what they draw. The changes go through apply, which
 * waits a fixed time for each.
 */
import type { Page } from "playwright-core";
import { signIn } from "#platform/service/sync/testing.ts";
import { openBoxes, tabNamed } from "../helpers/page/tab-strip.ts";
import type { Figure } from "./bench.ts";
import { openProfile } from "./meters/browser-profile.ts";
import { median } from "./meters/median.ts";
import { idleScriptMs, lostFrames, watchScriptTime } from "./meters/page-meters.ts";
import { countRenders, rendersOf } from "./meters/render-count.ts";

const tabCount = 200;
const samples = 15;
const gestureMs = 4000;
const stripY = 20;
const settledMs = 500;

type Change = "setActiveTab" | "closeTab" | "pinTab";

/**
 * The third entry is the limit for drawn chips in countDrawn; timeChanges does not use it.
 */
const changes: [name: string, Change, chipsDrawn: number][] = [
  ["activating", "setActiveTab", 2],
  // The chip that goes, and the one that takes over.
  ["closing", "closeTab", 2],
  // The numbers move on by one.
  ["pinning", "pinTab", 8],
];

/** What the strip costs with 200 tabs. */
export async function measureTabStrip(url: string): Promise<Figure[]> {
  await signIn(url, "hoarder");
  const profile = await openProfile(url);
  try {
    const page = await profile.openAs("hoarder");
    await page.setViewportSize({ width: 1920, height: 1000 });
    await openBoxes(page, tabCount);
    await page.waitForTimeout(3000);
    const figures = [...(await measureGestures(page)), ...(await timeChanges(page))];

    await page.addInitScript(countRenders);
    await page.reload();
    await tabNamed(page, "Box 1").waitFor();
    await page.waitForTimeout(3000);
    return [...figures, ...(await countDrawn(page)), ...(await crossTabs(page))];
  } finally {
    await profile.close();
  }
}

async function measureGestures(page: Page): Promise<Figure[]> {
  const measure = async (name: string, step: (share: number) => Promise<void>) => {
    const lost = await lostFrames(page, async () => {
      const start = performance.now();
      // Steps follow the clock and not a count, so a slow machine makes fewer of them but still
      // gets to the end of the gesture.
      while (performance.now() - start < gestureMs)
        await step((performance.now() - start) / gestureMs);
    });
    return { name, value: 100 * lost, limit: 5, unit: " %" };
  };

  await page.mouse.move(1200, stripY);
  const scrolling = await measure("Frames lost while the strip scrolls", (share) =>
    page.mouse.wheel(share < 0.5 ? -60 : 60, 0),
  );
  await tabNamed(page, "Box 198").hover();
  // The pointer then goes from x 1600 to 720, which it reaches at share 0.44 (1600 - 880). For the
  // rest of the time only y changes, by less than a pixel, so moves keep coming while the strip
  // scrolls.
  await page.mouse.down();
  // To the left end, from where the strip scrolls.
  const dragging = await measure("Frames lost while a tab is dragged", (share) =>
    page.mouse.move(Math.max(720, 1600 - 2000 * share), stripY + share),
  );
  await page.mouse.up();
  await page.mouse.move(1200, 500);
  const place = (await page.getByRole("tab").allTextContents()).indexOf("Box 198");
  // An index above 180 means the tab is still near its old place, and the drag figure would tell
  // nothing.
  if (place > 180) throw new Error("The tab was not dragged across the strip.");
  return [scrolling, dragging];
}

async function timeChanges(page: Page): Promise<Figure[]> {
  const scriptMs = await watchScriptTime(page);
  const figures: Figure[] = [];
  for (const [name, change] of changes) {
    const times: number[] = [];
    await openBoxes(page, tabCount);
    await page.waitForTimeout(1000);
    // Taken over the same time that apply waits, so that it can be subtracted: a median of 9 ms
    // with 3 ms idle gives 6 ms.
    const idleMs = await idleScriptMs(page, settledMs);
    for (let sample = 0; sample < samples; sample++) {
      const before = await scriptMs();
      // Indexes 100 to 114, one further each time, so that activating does not hit the tab that is
      // already active.
      await apply(page, change, 100 + sample);
      times.push((await scriptMs()) - before);
    }
    figures.push({
      name: `Script of ${name} one of 200 tabs`,
      value: median(times) - idleMs,
      limit: 8,
      unit: " ms",
    });
  }
  await page.evaluate(() => {
    // Takes back the pins that the last change has made, before the page is used for the counts.
    const store = window.__TOVANE_RUNTIME__?.panes.work.tabs;
    for (const { id } of store?.pinnedItems ?? []) store?.unpinItem(id);
  });
  await page.waitForTimeout(500);
  return figures;
}

async function countDrawn(page: Page): Promise<Figure[]> {
  const figures: Figure[] = [];
  for (const [name, change, limit] of changes) {
    const chips = await page.evaluateHandle(() => {
      const tabs = new Set<unknown>();
      // Only views with a shortcut number count as chips, and a tab drawn twice is in the set
      // once.
      window.onViewDrawn = (props) => "shortcutNumber" in props && tabs.add(props.tab);
      return tabs;
    });
    await apply(page, change, 50);
    figures.push({
      name: `Chips drawn by ${name} a tab`,
      value: await chips.evaluate(({ size }) => size),
      limit,
    });
  }
  const value = await rendersOf(page, async () => {
    await page.keyboard.down("Control");
    // Waits until the number shows, so that a zero does not come from a key press without effect.
    await page.getByRole("tablist").getByText("9", { exact: true }).waitFor();
    await page.keyboard.up("Control");
  });
  return [...figures, { name: "Views drawn by holding Control", value, limit: 0 }];
}

async function crossTabs(page: Page): Promise<Figure[]> {
  // Wide enough for 50 chips. The first card fetches the code of all panels.
  await page.setViewportSize({ width: 6200, height: 400 });
  await page.waitForTimeout(1000);
  const card = page.getByRole("group", { name: /^Box/ });
  await page.mouse.move(1000, stripY);
  await card.waitFor();
  await page.mouse.move(1000, 390);
  await card.waitFor({ state: "detached" });

  let requests = 0;
  page.on("request", () => requests++);
  const cards = await page.evaluateHandle(() => {
    // Holds labels, and changes of the label are observed too, so one element reused for several
    // tabs counts as several cards.
    const seen = new Set<string | null>();
    new MutationObserver(() => {
      const shown = document.querySelector('[role="group"][aria-label^="Box"]');
      if (shown) seen.add(shown.ariaLabel);
    }).observe(document.body, { subtree: true, childList: true, attributeFilter: ["aria-label"] });
    return seen;
  });
  // Ends at x 5900, inside the width of 6200. The limit of one card is for the chip where the
  // pointer comes to rest.
  for (let chip = 0; chip < 50; chip++) await page.mouse.move(1000 + 100 * chip, stripY);
  await card.waitFor();
  await page.waitForTimeout(500);
  return [
    {
      name: "Cards opened by crossing 50 tabs",
      value: await cards.evaluate(({ size }) => size),
      limit: 1,
    },
    { name: "Requests sent by crossing 50 tabs", value: requests, limit: 0 },
  ];
}

/** Waits for all that the change sets off, its animation too. */
async function apply(page: Page, change: Change, index: number) {
  // From a timer, since what the tools run themselves does not count as the page's script.
  await page.evaluate(
    ([change, index]) => {
      const store = window.__TOVANE_RUNTIME__?.panes.work.tabs;
      setTimeout(() => store?.[change](store.tabs[index]?.id ?? ""));
    },
    [change, index] as const,
  );
  await page.waitForTimeout(settledMs);
}
