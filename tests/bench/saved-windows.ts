/*
 * Measures what it costs the desktop program to bring windows back, in two figures. compareStarts
 * writes the list of saved windows itself, launches the program and times it until a page has
 * painted, by turns with one window and with five. countWrites drags a running program's window
 * with the mouse and counts the changes to the list on disk. The two run one after the other, and
 * each removes its own program at the end.
 */
import { mkdirSync, readFileSync, watch, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { DesktopProgram } from "../helpers/desktop-program.ts";
import { emptyThread } from "../helpers/page/thread-pane.ts";
import type { ServiceProcess } from "../helpers/service-process.ts";
import type { Figure } from "./bench.ts";
import { savedWindows, serveProbedPage } from "./desktop-start.ts";

/** The best of several counts: other programs can only make a start slower. */
const starts = 6;

const movesMs = 10_000;

/** What it costs that windows return with the next start. */
export async function measureSavedWindows(service: ServiceProcess): Promise<Figure[]> {
  return [
    {
      name: "First of five saved windows to a single one",
      value: await compareStarts(service),
      limit: 1.2,
    },
    {
      name: "Lists written while a window moves for ten seconds",
      value: await countWrites(service),
      limit: 1,
    },
  ];
}

/** From the start of the program to the first frame of its first page. */
async function compareStarts(service: ServiceProcess): Promise<number> {
  const pages = await serveProbedPage(service);
  const program = new DesktopProgram(pages.url, service.data);
  // Infinity lets the first measured start replace it in any case.
  const best = { 1: Infinity, 5: Infinity };
  try {
    // The time of this start is dropped, so that work which falls to a first launch does not count
    // against the single window.
    await startWith(1);
    for (let start = 0; start < starts; start++) {
      // The two counts take turns, so a slow spell of the machine falls on both.
      for (const count of [1, 5] as const) {
        best[count] = Math.min(best[count], await startWith(count));
      }
    }
  } finally {
    pages.close();
    await program.remove();
  }
  // With 600 ms for five windows and 500 ms for one this gives 1.2, which is the limit.
  return best[5] / best[1];

  async function startWith(count: number): Promise<number> {
    const bounds = { x: 0, y: 0, width: 1200, height: 800 };
    const saved = Array.from({ length: count }, (_, index) => ({ id: `${index}`, bounds }));
    mkdirSync(dirname(savedWindows(program)), { recursive: true });
    // Written anew before each launch, since the run before may have left a list of its own.
    writeFileSync(savedWindows(program), JSON.stringify(saved));
    const startedAt = performance.now();
    program.launch();
    await pages.painted();
    const ms = performance.now() - startedAt;
    // Comes after the clock is read, so quitting is not in the time.
    await program.quit();
    return ms;
  }
}

async function countWrites({ url, data }: ServiceProcess): Promise<number> {
  const program = new DesktopProgram(url, data);
  try {
    await program.storeAccount();
    const page = await program.start();
    await emptyThread(page).waitFor();
    const list = savedWindows(program);
    const placeInList = () => JSON.parse(readFileSync(list, "utf8"))[0].bounds.x;
    // What the start has changed is written by then.
    await wait(2000);
    const before = placeInList();
    let writes = 0;
    // The folder is watched and not the file, so a list that is put in place by a rename is
    // noticed too.
    const watcher = watch(dirname(list), (_, name) => {
      if (name === "window-sessions.json") writes++;
    });
    // The head of the page moves the window.
    await page.mouse.move(600, 12);
    await page.mouse.down();
    const end = performance.now() + movesMs;
    for (let x = 600; performance.now() < end; x = x === 600 ? 640 : 600)
      await page.mouse.move(x, 12);
    // The loop may stop at 600, where the drag began. Letting go at 700 leaves the window
    // displaced, and the check of its place below depends on that.
    await page.mouse.move(700, 12);
    await page.mouse.up();
    // Gives a write that is put off until after the drag time to be counted.
    await wait(2000);
    watcher.close();
    if (placeInList() === before) throw new Error("The window did not move.");
    return writes;
  } finally {
    await program.remove();
  }
}
