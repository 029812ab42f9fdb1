import { setTimeout as wait } from "node:timers/promises";
import type { Page } from "playwright-core";
import { runInHostPages } from "../helpers/desktop-pages.ts";
import { DesktopProgram } from "../helpers/desktop-program.ts";
import { emptyThread } from "../helpers/page/thread-pane.ts";
import type { ServiceProcess } from "../helpers/service-process.ts";
import type { Figure } from "./bench.ts";

/** The best of several counts: other programs can only make one slower. */
const clicks = 15;
const elementCount = 10_000;

/** How soon the menu of a web page shows, whatever the page holds. */
export async function measurePageMenu({ url, data }: ServiceProcess): Promise<Figure[]> {
  const program = new DesktopProgram(url, data);
  try {
    await program.storeAccount();
    const page = await program.start();
    await emptyThread(page).waitFor();
    const address = url.replace("127.0.0.1", "one.localhost");
    await page.evaluate((url) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url }), address);
    const site = await program.view();
    await site.evaluate(() => {
      const note = ({ timeStamp }: Event) =>
        Object.assign(window, { pressedAt: performance.timeOrigin + timeStamp });
      addEventListener("contextmenu", note, true);
    });
    const [empty, full]: [number[], number[]] = [[], []];
    // In turn, so that whatever else the machine does slows down both.
    for (let click = 0; click < clicks; click++) {
      empty.push(await timeMenu(program.debugPort, site, 0));
      full.push(await timeMenu(program.debugPort, site, elementCount));
    }
    return [
      {
        name: `Time until the menu of a page with ${elementCount} elements shows, to an empty one`,
        value: Math.min(...full) / Math.min(...empty),
        limit: 1.2,
      },
    ];
  } finally {
    await program.remove();
  }
}

async function timeMenu(port: string, site: Page, count: number): Promise<number> {
  await site.evaluate((count) => {
    document.body.innerHTML = "<p>A <b>word</b></p>".repeat(count / 2);
  }, count);
  const shown = runInHostPages(
    port,
    () =>
      new Promise<number>((resolve) => {
        const observer = new MutationObserver(() => {
          if (!document.querySelector(".menu [role=menu]")) return;
          observer.disconnect();
          requestAnimationFrame(() => resolve(performance.timeOrigin + performance.now()));
        });
        observer.observe(document.body, { childList: true, subtree: true });
      }),
  );
  // The observer has to be there first.
  await wait(200);
  await site.mouse.click(100, 100, { button: "right" });
  const [shownAt = 0] = await shown;
  await runInHostPages(port, () => {
    document.querySelector(".menu")?.dispatchEvent(new Event("close"));
  });
  const pressedAt = await site.evaluate(() => Object(window).pressedAt);
  return shownAt - pressedAt;
}
