/*
 * Runs the desktop program and compares how fast its tab switcher opens with few and with many
 * tabs, then sums up what single steps send to the panels. The tabs get made-up pictures before
 * each timing, as an opening ends when an image stands in the marked card. The cards are in a page
 * of their own, so start and end are noted in different pages.
 */
import type { Page } from "playwright-core";
import { DesktopProgram } from "../helpers/desktop-program.ts";
import { panelsOf } from "../helpers/page/panels.ts";
import { openBoxes } from "../helpers/page/tab-strip.ts";
import { emptyThread } from "../helpers/page/thread-pane.ts";
import type { ServiceProcess } from "../helpers/service-process.ts";
import type { Figure } from "./bench.ts";
import { median } from "./meters/median.ts";

const [few, many] = [20, 200];
const rounds = 15;
const steps = 10;

/** What the cards of many tabs cost, each with a picture. */
export async function measureTabSwitcher({ url, data }: ServiceProcess): Promise<Figure[]> {
  const program = new DesktopProgram(url, data);
  try {
    await program.storeAccount();
    const page = await program.start();
    await emptyThread(page).waitFor();
    await openBoxes(page, few);
    await givePictures(page);
    const quick = await openingMs(page);
    await openBoxes(page, many);
    await givePictures(page);
    const slow = await openingMs(page);
    return [
      {
        name: `Opening the switcher with ${many} tabs, as against ${few}`,
        value: slow / quick,
        limit: 1.3,
      },
      {
        name: "Sent by a step in the switcher, whose pictures have 30 kB each",
        value: (await bytesOfStep(page)) / 1000,
        limit: 10,
        unit: " kB",
      },
    ];
  } finally {
    await program.remove();
  }
}

async function givePictures(page: Page) {
  await page.evaluate(async () => {
    const { tabs } = window.__TOVANE_RUNTIME__ ?? {};
    for (const tab of tabs?.switcherTabs ?? []) {
      const canvas = new OffscreenCanvas(640, 480);
      const context = canvas.getContext("2d");
      // Stripes of random colour, 120 to a picture, give each tab an image of its own.
      for (let line = 0; line < 480; line += 4) {
        if (context) context.fillStyle = `hsl(${Math.random() * 360} 60% 50%)`;
        context?.fillRect(Math.random() * 300, line, Math.random() * 340, 4);
      }
      const uri = URL.createObjectURL(await canvas.convertToBlob({ type: "image/jpeg" }));
      const size = { width: 640, height: 480, bytes: 30_000 };
      tabs?.snapshots.set(tabs.snapshotKeyForTab(tab), { uri, ...size, capturedAt: Date.now() });
    }
  });
}

/** From the key until the marked card is drawn. */
async function openingMs(page: Page): Promise<number> {
  const panels = await panelsOf(page);
  await page.waitForTimeout(2000);
  const times: number[] = [];
  // Round -1 is the one that is not counted; 15 times remain.
  for (let round = -1; round < rounds; round++) {
    // Left without await, so the panels are already looking when the switcher is told to open.
    const drawn = panels.evaluate(async () => {
      while (!document.querySelector("[aria-current] img")) {
        await new Promise(requestAnimationFrame);
      }
      // Each page counts from its own start; adding timeOrigin puts both on one clock. For
      // example, 1000 + 530 here and 1400 + 100 in the other page are 30 ms apart.
      return performance.timeOrigin + performance.now();
    });
    const pressed = await page.evaluate(() => {
      const now = performance.timeOrigin + performance.now();
      window.__TOVANE_RUNTIME__?.tabs.cycleSwitcherFocus();
      return now;
    });
    // The first one also fetches code.
    if (round >= 0) times.push((await drawn) - pressed);
    else await drawn;
    await page.evaluate(() => window.__TOVANE_RUNTIME__?.tabs.closeSwitcher());
    // A marked card left over would end the next round's look at once.
    await panels.locator("[aria-current]").waitFor({ state: "detached" });
  }
  return median(times);
}

async function bytesOfStep(page: Page): Promise<number> {
  return page.evaluate(async (steps) => {
    const { tabs } = window.__TOVANE_RUNTIME__ ?? {};
    const { overlay } = window.tovane ?? {};
    if (!overlay) throw new Error("The program has no panels");
    const { updatePanel } = overlay;
    tabs?.cycleSwitcherFocus();
    // Gives the opening time to send its own patches before counting starts.
    await new Promise((resolve) => setTimeout(resolve, 500));
    let bytes = 0;
    // Wraps the method and still calls the original, so the cards go on working. The length is
    // that of the JSON text, in characters.
    overlay.updatePanel = (patch) => {
      bytes += JSON.stringify(patch).length;
      return updatePanel(patch);
    };
    for (let step = 0; step < steps; step++) {
      tabs?.cycleSwitcherFocus();
      await new Promise((resolve) => setTimeout(resolve, 100));
    }
    tabs?.closeSwitcher();
    // A sum of 0 would otherwise pass the limit as a perfect result.
    if (bytes === 0) throw new Error("No step reached the cards");
    return bytes / steps;
  }, steps);
}
