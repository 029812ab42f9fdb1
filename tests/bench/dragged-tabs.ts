/*
 * Tears a tab out of a real desktop window with xdotool and drags it on while two things are
 * recorded: when the X server reports a window at a new place, and how many views the page left
 * behind draws. Render counting has to be in the page before the drag, and listening to the
 * display starts after the tab has come loose. The recorded times are then sorted into frames of
 * 1/60 s to find the share without movement.
 */
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { XServer } from "#platform/desktop/chromium/x11/x-server.ts";
import { packages } from "#platform/desktop/packages.ts";
import { DesktopProgram } from "../helpers/desktop-program.ts";
import { startDisplay } from "../helpers/display.ts";
import { openBoxes, tabNamed } from "../helpers/page/tab-strip.ts";
import { emptyThread } from "../helpers/page/thread-pane.ts";
import type { ServiceProcess } from "../helpers/service-process.ts";
import type { Figure } from "./bench.ts";
import { countRenders, rendersOf, waitForLateViews } from "./meters/render-count.ts";

const frameMs = 1000 / 60;
const steps = 300;
const stepMs = 10;

/** How smoothly a tab follows the pointer across the desktop, and what that costs the page that it has left. */
export async function measureDraggedTabs({ url, data }: ServiceProcess): Promise<Figure[]> {
  const endDisplay = await startDisplay();
  const program = new DesktopProgram(url, data);
  program.env.ELECTRON_HEADLESS = "0";
  const use = (...args: string[]) => execFileSync("xdotool", args);
  try {
    await program.storeAccount();
    const page = await program.start();
    await emptyThread(page).waitFor();
    await page.addInitScript("globalThis.__name = (value) => value");
    await page.addInitScript(countRenders);
    // The driver's own reload would end the window.
    await page.evaluate(() => void setTimeout(() => location.reload()));
    // The count exists once the init scripts have run, so this proves that the reload has
    // happened; the old page could satisfy the next wait by itself.
    await page.waitForFunction(() => window.benchRenders > 0);
    await emptyThread(page).waitFor();
    await openBoxes(page, 3);
    await waitForLateViews(page);

    const box = await tabNamed(page, "Box 2").boundingBox();
    const corner = await page.evaluate(() => ({ x: screenX, y: screenY }));
    const [x, y] = [corner.x + Number(box?.x) + 40, corner.y + Number(box?.y) + 18];
    use("mousemove", `${x}`, `${y}`, "mousedown", "1");
    for (let way = 10; way <= 200; way += 10)
      use("mousemove", `${x}`, `${y + way}`, "sleep", "0.02");
    await page.waitForTimeout(1500);

    const moves = await followPicture();
    // One xdotool process gets the whole path, so no process start falls between two moves. The
    // 300 steps of 10 ms take at least 3 s, about 180 frames.
    const way = Array.from({ length: steps }, (_, step) => [
      "mousemove",
      `${200 + 3 * step}`,
      `${300 + 2 * step}`,
      "sleep",
      `${stepMs / 1000}`,
    ]).flat();
    // It runs asynchronously because a blocking call would hold up the X events, and their times
    // would bunch up at the end.
    const drawn = await rendersOf(page, async () => {
      await once(spawn("xdotool", way), "exit");
    });
    const still = shareOfStillFrames(moves());
    use("mouseup", "1");
    await program.windows(2);
    return [
      {
        name: "Frames in which dragged tabs stand still",
        value: 100 * still,
        limit: 10,
        unit: " %",
      },
      { name: "Views drawn meanwhile in the page that they left", value: drawn, limit: 0 },
    ];
  } finally {
    await program.remove();
    endDisplay();
  }
}

/** Listens to the display, and answers when the picture has moved since. */
async function followPicture(): Promise<() => number[]> {
  const server = await XServer.connect();
  const times: number[] = [];
  let last = "";
  server.on(({ name, x, y }) => {
    const place = `${x} ${y}`;
    // A window that is resized, or reported twice, at the same place has not moved.
    if (name !== "ConfigureNotify" || place === last) return;
    last = place;
    times.push(performance.now());
  });
  server.tell("ChangeWindowAttributes", server.root, {
    eventMask: packages.x11.eventMask.SubstructureNotify,
  });
  return () => times;
}

function shareOfStillFrames(times: number[]): number {
  const [first = 0] = times;
  const frames = Math.ceil(((times.at(-1) ?? first) - first) / frameMs);
  // Fewer than 30 frames is about half a second, far less than the drag takes. An empty list gives
  // 0 frames and ends here too, before the division.
  if (frames < 30) throw new Error("Nothing has followed the pointer.");
  // Several moves in one frame count once: times of 0, 5, 20 and 610 ms fill slots 0, 1 and 36 of
  // 37 frames, so about 92 % stand still.
  const moved = new Set(times.map((time) => Math.floor((time - first) / frameMs)));
  return 1 - moved.size / frames;
}
