import { setTimeout as wait } from "node:timers/promises";
import type { Page } from "playwright-core";
import { runInHostPages } from "../helpers/desktop-pages.ts";
import { DesktopProgram } from "../helpers/desktop-program.ts";
import { emptyThread } from "../helpers/page/thread-pane.ts";
import type { ServiceProcess } from "../helpers/service-process.ts";
import type { Figure } from "./bench.ts";

const clicks = 21;
const elementCount = 10_000;

/** How soon the menu of a web page shows once that has heard of a right click, whatever it holds. */
export async function measurePageMenu({ url, data }: ServiceProcess): Promise<Figure[]> {
  const program = new DesktopProgram(url, data);
  try {
    await program.storeAccount();
    const page = await program.start();
    await emptyThread(page).waitFor();
    const address = url.replace("127.0.0.1", "one.localhost");
    await page.evaluate((url) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url }), address);
    const site = await program.view();
    // Before that Chromium looks for what was clicked, which takes it as long in any program.
    await site.evaluate(() =>
      addEventListener(
        "contextmenu",
        () => Object.assign(window, { heardAt: performance.timeOrigin + performance.now() }),
        true,
      ),
    );
    const [empty, full]: [number[], number[]] = [[], []];
    // In turn, so that whatever else the machine does slows down both.
    for (let click = 0; click < clicks; click++) {
      empty.push(await timeMenu(program.debugPort, site, 0));
      full.push(await timeMenu(program.debugPort, site, elementCount));
    }
    return [
      {
        name: `Time until the menu of a page with ${elementCount} elements shows, to an empty one`,
        value: middleOf(full) / middleOf(empty),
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
    // Nobody clicks before the page is drawn.
    return new Promise<unknown>((resolve) =>
      requestAnimationFrame(() => requestAnimationFrame(() => requestIdleCallback(resolve))),
    ).then(() => {});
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
  const heardAt = await site.evaluate(() => Object(window).heardAt);
  return shownAt - heardAt;
}

/** A menu waits for the next frame, so the quickest one has only been lucky. */
const middleOf = (times: number[]) =>
  times.toSorted((a, b) => a - b)[Math.floor(times.length / 2)] as number;
