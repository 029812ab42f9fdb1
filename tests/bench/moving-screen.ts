/*
 * Compares the frames that a screen's socket delivers with the images that the page draws on its
 * canvases, over ten seconds. Received frames are counted in this process and drawings inside the
 * page, so both counts are read at the start and the end and only the differences are used.
 */
import {
  openMainThread,
  send,
  transcript,
  waitForSavedReply,
} from "../helpers/page/thread-pane.ts";
import type { Figure } from "./bench.ts";
import { openProfile } from "./meters/browser-profile.ts";

const watchedMs = 10_000;

/** How many pictures of a moving screen come without being drawn. */
export async function measureMovingScreen(url: string): Promise<Figure[]> {
  const profile = await openProfile(url);
  try {
    // Added before the page exists, so that the method is wrapped before the page's own scripts
    // run.
    await profile.context.addInitScript(countDrawings);
    const page = await profile.context.newPage();
    let sent = 0;
    // Set up before the thread is opened, since a socket is announced only once.
    page.on("websocket", (socket) => {
      if (socket.url().includes("/ws/screen/")) socket.on("framereceived", () => sent++);
    });
    await openMainThread(page);
    await page.evaluate(async () => {
      const panel = await window.__TOVANE_RUNTIME__?.computerSettings.openPanel();
      await panel?.actions.lifecycle.confirmCreateComputer();
    });
    await send(page, "[mock:live-session]");
    await waitForSavedReply(page);
    await transcript(page).getByText("Live view", { exact: true }).click();
    await page.getByRole("button", { name: "Tap to interact" }).click();
    await page.getByRole("application", { name: "Screen" }).waitFor({ timeout: 60_000 });
    const drawn = () => page.evaluate(() => (window as unknown as { drawings: number }).drawings);
    const [sentBefore, drawnBefore] = [sent, await drawn()];
    await page.waitForTimeout(watchedMs);
    const shown = (await drawn()) - drawnBefore;
    // 300 frames and 285 drawings give 1 - 0.95, or 5 %. More drawings than frames would go below
    // zero, hence the `max`.
    const missed = Math.max(0, 1 - shown / (sent - sentBefore));
    return [
      { name: "Pictures of a moving screen not drawn", value: missed * 100, limit: 10, unit: "%" },
    ];
  } finally {
    await profile.close();
  }
}

function countDrawings() {
  const page = window as unknown as { drawings: number };
  page.drawings = 0;
  const { drawImage } = CanvasRenderingContext2D.prototype;
  // Counts calls on any 2D canvas of the page, then passes them on with the same context and
  // arguments.
  CanvasRenderingContext2D.prototype.drawImage = function (...image: unknown[]) {
    page.drawings++;
    Reflect.apply(drawImage, this, image);
  };
}
