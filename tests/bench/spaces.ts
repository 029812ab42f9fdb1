/*
 * Times two waits in a real page and returns one figure for each. The first reloads the same page
 * with and without delayed answers of the service and compares the medians, so its figure is a
 * ratio; the second switches through a long list of spaces and gives milliseconds. In both, the
 * clock is read inside the page, which keeps the round trips of the test tool out of the times.
 */
import type { Page } from "playwright-core";
import { signIn } from "#platform/service/sync/testing.ts";
import { ask } from "#platform/service/test-requests.ts";
import { accountButton } from "../helpers/page/sidebar.ts";
import type { Figure } from "./bench.ts";
import { bookmarkRows, uploadBookmarks } from "./meters/bookmark-rows.ts";
import { openProfile } from "./meters/browser-profile.ts";
import { median } from "./meters/median.ts";

declare global {
  interface Window {
    /**
     * Missing in a fresh document until recordShell sets it, which is what each reload waits for.
     */
    benchShellMs?: number;
  }
}

const loads = 11;
const spaceCount = 200;

/** Whether the shell waits for the service when it opens, and what a change of the space takes. */
export async function measureSpaces(url: string): Promise<Figure[]> {
  return [await measureShellStart(url), await measureSpaceChange(url)];
}

async function measureShellStart(url: string): Promise<Figure> {
  const user = await signIn(url, "slow-line");
  await uploadBookmarks(user, bookmarkRows(user, 0, 50_000));
  const profile = await openProfile(url);
  const setFault = (fault: object) =>
    Promise.all(
      ["GET", "POST"].map((method) =>
        ask(url, "POST /dev/faults", { method, path: "/*", ...fault }),
      ),
    );
  try {
    const page = await profile.openAs("slow-line");
    // Takes effect from the next load on, so the first reload is already timed.
    await page.addInitScript(recordShell);
    const reload = async () => {
      await page.reload();
      return (await (await page.waitForFunction(() => window.benchShellMs)).jsonValue()) as number;
    };
    const [quick, slow]: [number[], number[]] = [[], []];
    // In turns, so that whatever else the machine does hits both; and each after the same rest.
    for (let load = 0; load < loads; load++) {
      await page.waitForTimeout(2000);
      quick.push(await reload());
      await setFault({ delayMs: 2000 });
      slow.push(await reload());
      await setFault({ times: 0 });
    }
    const value = median(slow) / median(quick);
    return { name: "Shell with answers 2 s late to that without", value, limit: 1.1 };
  } finally {
    // Needed when a load fails while the delay is set, since the reset in the loop is then
    // skipped.
    await setFault({ times: 0 });
    await profile.close();
  }
}

/** Runs in the page. Counts from the document's arrival, which is one of the late answers. */
function recordShell() {
  const look = () => {
    const isShown =
      document.querySelector("nav [aria-description]") &&
      !document.querySelector("#boot-overlay:not([data-dismissed]), .is-blocking");
    if (!isShown) return void requestAnimationFrame(look);
    const [arrival] = performance.getEntriesByType("navigation") as PerformanceResourceTiming[];
    // With a response that starts at 2010 ms and a shell found at 2300 ms this gives 290 ms.
    window.benchShellMs = performance.now() - (arrival?.responseStart ?? 0);
  };
  requestAnimationFrame(look);
}

async function measureSpaceChange(url: string): Promise<Figure> {
  for (let count = 0; count < spaceCount; count++) {
    await ask(url, "POST /dev/spaces", { email: "busy@test.example", name: `Space ${count}` });
  }
  const profile = await openProfile(url);
  try {
    const value = median(await changeSpaces(await profile.openAs("busy")));
    return { name: `Change of the space among ${spaceCount}`, value, limit: 50, unit: " ms" };
  } finally {
    await profile.close();
  }
}

/** The times from a choice in the account menu until the frame that shows the space is painted. */
async function changeSpaces(page: Page): Promise<number[]> {
  await page.waitForFunction(
    (count) => window.__TOVANE_RUNTIME__?.space.spaces.length === count,
    spaceCount,
  );
  await page.locator("#boot-overlay").waitFor({ state: "detached" });
  return accountButton(page).evaluate(async (button) => {
    const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
    const menu = window.__TOVANE_RUNTIME__?.accountGate.spaceMenu;
    const times: number[] = [];
    // Leaves out the first entry and takes the next 21, for as many samples.
    for (const { id, label } of menu?.groups[0]?.spaces.slice(1, 22) ?? []) {
      const start = performance.now();
      void menu?.select(id);
      // At least one frame passes before the first look at the button, whose description tells
      // when the new space is shown. The promise of the selection is not what ends the time.
      do await new Promise(requestAnimationFrame);
      while (button.ariaDescription !== label);
      // A frame callback runs before its frame is painted, so the clock is read one task later.
      await pause(0);
      times.push(performance.now() - start);
      await pause(100);
    }
    return times;
  });
}
