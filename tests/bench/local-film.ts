import { execFileSync } from "node:child_process";
import { join } from "node:path";
import { DesktopProgram } from "../helpers/desktop-program.ts";
import { writeLargeFilm } from "../helpers/large-film.ts";
import { emptyThread } from "../helpers/page/thread-pane.ts";
import type { ServiceProcess } from "../helpers/service-process.ts";
import type { Figure } from "./bench.ts";

const seconds = 1024;
const jumps = 50;
/** The player asks for what follows, and drops it at the next jump. */
const playedMs = 300;

/** What the desktop program's own process takes more while a page plays a film of 2 GB, and jumps about in it. */
export async function measureLocalFilm({ url, data }: ServiceProcess): Promise<Figure[]> {
  const program = new DesktopProgram(url, data);
  try {
    const film = join(program.folder, "film.webm");
    writeLargeFilm(film, seconds, 2 * 2 ** 20);
    await program.storeAccount();
    const page = await program.start();
    await emptyThread(page).waitFor();
    const megabytes = () =>
      Number(execFileSync("ps", ["-o", "rss=", "-p", String(program.process?.pid)])) / 1024;

    const before = megabytes();
    await page.evaluate((path) => {
      const player = document.body.appendChild(document.createElement("video"));
      player.src = window.__TOVANE_RUNTIME__?.buildLocalMediaUrl(path, "video/webm") ?? "";
      return player.play();
    }, film);
    let most = 0;
    for (let jump = 1; jump <= jumps; jump++) {
      // Back and forth, and never to a place that the player still holds.
      const second = (jump * 397) % seconds;
      await page.locator("video").evaluate((player: HTMLVideoElement, to) => {
        player.currentTime = to;
        return new Promise((resolve) => player.addEventListener("seeked", resolve, { once: true }));
      }, second);
      await page.waitForTimeout(playedMs);
      most = Math.max(most, megabytes());
    }
    const name = `Shell's memory for a film of 2 GB with ${jumps} jumps`;
    return [{ name, value: most - before, limit: 50, unit: " MB" }];
  } finally {
    await program.remove();
  }
}
