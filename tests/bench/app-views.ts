import { setTimeout as wait } from "node:timers/promises";
import type { Page } from "playwright-core";
import { DesktopProgram } from "../helpers/desktop-program.ts";
import { startWithApp } from "../helpers/page/sample-app.ts";
import { send, waitForSavedReply } from "../helpers/page/thread-pane.ts";
import type { ServiceProcess } from "../helpers/service-process.ts";
import type { Figure } from "./bench.ts";

const previews = 50;

/** What the view of an app costs the desktop program while it lies there, moves, is hidden, and when it is gone. */
export async function measureAppViews({ url, data }: ServiceProcess): Promise<Figure[]> {
  const program = new DesktopProgram(url, data);
  try {
    const { page, app } = await startWithApp(program);
    await app.getByRole("textbox").waitFor();
    await countCalls(page);

    await callsSince(page);
    await send(page, "Beside an app [mock:text-only,100]");
    await waitForSavedReply(page, 4);
    const whileStreaming = (await callsSince(page)).calls;
    const dragged = await dragDivider(page);

    await openPreviews(page, url, 1);
    const before = await countProcesses(page);
    await openPreviews(page, url, previews);
    const left = (await countProcesses(page)) - before;

    await page.getByText("Manage", { exact: true }).click();
    return [
      {
        name: "Calls about a view while a reply streams beside it",
        value: whileStreaming,
        limit: 0,
      },
      {
        name: "Calls about a view for each frame of a dragged divider",
        value: dragged.calls / dragged.frames,
        limit: 1,
      },
      {
        name: "Frames of an animation in a hidden view",
        value: await countFrames(program, app),
        limit: 0,
      },
      {
        name: `Processes left of ${previews} closed previews`,
        value: left,
        limit: 0,
      },
    ];
  } finally {
    await program.remove();
  }
}

/** For the driver a page paints wherever it lies, so nobody watches meanwhile. */
async function countFrames(program: DesktopProgram, app: Page): Promise<number> {
  await app.evaluate(() => {
    const seen: number[] = [];
    Object.assign(window, { seen });
    void (async () => {
      for (;;)
        seen.push(await new Promise((resolve) => requestAnimationFrame(() => resolve(Date.now()))));
    })();
  });
  await program.disconnect();
  const from = Date.now() + 1000;
  await wait(3000);
  await program.windows(1);
  return (await program.view()).evaluate((from) => {
    const { seen } = window as unknown as { seen: number[] };
    return seen.filter((time) => time > from && time < from + 2000).length;
  }, from);
}

interface Counted {
  calls: number;
  frames: number;
}

/** Of the page's calls to the shell, those for views of apps. */
async function countCalls(page: Page) {
  await page.evaluate(() => {
    const counted = { calls: 0, frames: 0 };
    Object.assign(window, { counted });
    const views = window.tovane?.app as unknown as Record<string, (request: object) => unknown>;
    for (const name of ["resize", "showView", "hideView"]) {
      const call = views[name];
      views[name] = (request) => {
        counted.calls += 1;
        return call?.(request);
      };
    }
    void (async () => {
      for (;;) {
        counted.frames += 1;
        await new Promise(requestAnimationFrame);
      }
    })();
  });
}

function callsSince(page: Page): Promise<Counted> {
  return page.evaluate(() => {
    const { counted } = window as unknown as { counted: Counted };
    const since = { ...counted };
    Object.assign(counted, { calls: 0, frames: 0 });
    return since;
  });
}

async function dragDivider(page: Page): Promise<Counted> {
  const divider = page.locator("[data-chat-work-divider]");
  const { x = 0, y = 0 } = (await divider.boundingBox()) ?? {};
  await page.mouse.move(x + 3, y + 300);
  await page.mouse.down();
  await callsSince(page);
  await page.mouse.move(x - 100, y + 300, { steps: 100 });
  const dragged = await callsSince(page);
  await page.mouse.up();
  if (dragged.calls < 5) throw new Error(`The view has moved ${dragged.calls} times`);
  return dragged;
}

async function openPreviews(page: Page, url: string, count: number) {
  await page.evaluate(
    async ([url, count]) => {
      const views = window.tovane?.app;
      for (let preview = 0; preview < Number(count); preview++) {
        const tabId = `preview-${preview}`;
        await views?.createView({ tabId, url: String(url), partition: "previews" });
        await new Promise((resolve) => setTimeout(resolve, 100));
        await views?.destroyView({ tabId });
      }
    },
    [url, count],
  );
  // Chromium takes a moment to end them.
  await wait(5000);
}

const countProcesses = (page: Page) =>
  page.evaluate(async () => {
    const { appMetrics = [] } = (await window.tovane?.memory?.sample()) ?? {};
    return appMetrics.length;
  });
