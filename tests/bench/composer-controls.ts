/*
 * Measures a voice recording and then the attaching of large photos in one page. For the recording
 * it compares how often the audio levels are replaced with how many views are drawn. For the
 * photos it compares ten chosen at once with ten chosen one by one, and watches for long tasks all
 * the while. Functions that run in the page leave their results on window, where later calls pick
 * them up.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { attachFiles, drawnPicture } from "../helpers/page/pictures.ts";
import { button, openMainThread } from "../helpers/page/thread-pane.ts";
import type { Figure } from "./bench.ts";
import { openProfile } from "./meters/browser-profile.ts";
import { median } from "./meters/median.ts";
import { countRenders, waitForLateViews } from "./meters/render-count.ts";

declare global {
  interface Window {
    longestTaskMs: number;
    /** From the last choice of files until all of them were prepared. */
    preparing: Promise<number>;
  }
}

const photoCount = 10;
const rounds = 3;
const recordingSeconds = 3;
/** The level meter and its styled element. */
const meterViews = 2;

/** What attaching large photos and recording a dictation cost the page. */
export async function measureComposerControls(url: string): Promise<Figure[]> {
  const profile = await openProfile(url);
  const folder = mkdtempSync(join(tmpdir(), "photos-"));
  try {
    const page = await profile.context.newPage();
    await page.addInitScript(countRenders);
    await openMainThread(page);
    // Views that load late would otherwise count as drawn because of the recording.
    await waitForLateViews(page);
    return [...(await measureRecording(page)), ...(await measurePhotos(page, folder))];
  } finally {
    await profile.close();
    rmSync(folder, { recursive: true });
  }
}

async function measurePhotos(page: Page, folder: string): Promise<Figure[]> {
  // From the disk: files that the driver hands over would be unpacked on the page's thread.
  const photo = join(folder, "photo.jpeg");
  writeFileSync(photo, (await drawnPicture(page, "photo.jpeg", 4000, 3000)).buffer);
  // Has to be in place before the first photo is attached, since window.preparing is set only by
  // its listener.
  await page.evaluate(watchPreparing);
  // Choosing files fires a change event that puts a new promise on window; evaluate waits for that
  // promise and returns its milliseconds.
  const prepare = async (count: number) => {
    await attachFiles(page, Array(count).fill(photo));
    return page.evaluate(() => window.preparing);
  };
  // Waits until nothing in the form is marked busy, then empties the composer so that the next
  // measurement starts without files.
  const clear = async () => {
    await page.locator("form [aria-busy=true]").first().waitFor({ state: "detached" });
    await page.evaluate(() => {
      window.__TOVANE_RUNTIME__?.panes.chat.tab?.content?.composer.input.clearFiles();
    });
  };

  const shares = [];
  for (let round = 0; round < rounds; round++) {
    const togetherMs = await prepare(photoCount);
    await clear();
    let inTurnMs = 0;
    for (let count = 0; count < photoCount; count++) inTurnMs += await prepare(1);
    await clear();
    // With 400 ms for ten together and ten times 100 ms in turn the share is 0.4. A share near 1
    // means that being chosen together saved nothing.
    shares.push(togetherMs / inTurnMs);
  }
  const longestTaskMs = await page.evaluate(() => window.longestTaskMs);
  return [
    {
      name: "Task over 50 ms while ten photos are added",
      value: longestTaskMs,
      limit: 0,
      unit: " ms",
    },
    { name: "Ten photos at once to one after the other", value: median(shares), limit: 0.5 },
  ];
}

/** Runs in the page. */
function watchPreparing() {
  window.longestTaskMs = 0;
  // Browsers report a "longtask" only from 50 ms on, so the value stays 0 if there was none. It
  // covers every round, both together and in turn.
  new PerformanceObserver((tasks) => {
    const durations = tasks.getEntries().map(({ duration }) => duration);
    window.longestTaskMs = Math.max(window.longestTaskMs, ...durations);
  }).observe({ type: "longtask" });

  const input = window.__TOVANE_RUNTIME__?.panes.chat.tab?.content?.composer.input;
  const timePreparing = async () => {
    const startedAt = performance.now();
    // Waits once before it looks, because the composer's own handler runs after this listener and
    // has not yet begun to prepare anything.
    do await new Promise((next) => setTimeout(next));
    while (input?.isPreparingFiles);
    return performance.now() - startedAt;
  };
  const onChange = () => {
    window.preparing = timePreparing();
  };
  // Capturing on window comes before any handler further down, so the clock starts before the
  // page's own work on the files.
  window.addEventListener("change", onChange, { capture: true });
}

async function measureRecording(page: Page): Promise<Figure[]> {
  await button(page, "Voice input").click();
  await page.mouse.move(0, 0);
  // Recording is under way once some level is no longer 0; counting from the click would include
  // the start of the microphone.
  await page.waitForFunction(() => window.__TOVANE_RUNTIME__?.audio.levels.some(Boolean));
  await page.waitForTimeout(500);
  const { moves, renders } = await page.evaluate(countMoves, recordingSeconds);
  await page.evaluate(() => window.__TOVANE_RUNTIME__?.audio.cancel());
  return [
    {
      name: "Moves of the level meter a second, off 30",
      value: Math.abs(moves / recordingSeconds - 30),
      limit: 1,
    },
    { name: "Other views drawn while recording", value: renders - meterViews * moves, limit: 0 },
  ];
}

/** Runs in the page. */
async function countMoves(seconds: number) {
  const audio = window.__TOVANE_RUNTIME__?.audio;
  const afterFrame = () => new Promise((next) => requestAnimationFrame(() => setTimeout(next)));
  await afterFrame();
  // Set to 0 just after a frame, so that moves and renders are counted over the same stretch.
  window.benchRenders = 0;
  let moves = 0;
  for (const endAt = performance.now() + seconds * 1000; performance.now() < endAt; ) {
    // Compares the array itself and not its numbers: a move is a new array, even with equal
    // levels. Several within one frame count as one.
    const before = audio?.levels;
    await afterFrame();
    if (audio?.levels !== before) moves++;
  }
  return { moves, renders: window.benchRenders };
}
