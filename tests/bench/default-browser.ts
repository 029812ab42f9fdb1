import { rmSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { DesktopProgram } from "../helpers/desktop-program.ts";
import type { ServiceProcess } from "../helpers/service-process.ts";
import type { Figure } from "./bench.ts";
import { median } from "./meters/median.ts";

const questions = 20;

/** Whether other calls of a page wait while the system is asked for its browser, which takes it long. */
export async function measureDefaultBrowser({ url, data }: ServiceProcess): Promise<Figure[]> {
  const program = new DesktopProgram(url, data);
  try {
    const page = await program.start();
    await page.evaluate(() => window.tovane?.defaultBrowser?.requestDefault());
    // What the user has chosen is read from there, without asking anybody.
    rmSync(join(program.folder, "mimeapps.list"), { force: true });
    const [alone, beside]: [number[], number[]] = [[], []];
    // In turn, so that whatever else the machine does slows down both.
    for (let question = 0; question < questions; question++) {
      alone.push(...(await timeCalls(page, false)));
      beside.push(...(await timeCalls(page, true)));
    }
    return [
      {
        name: "Time of a call while the system is asked for its browser, to one without",
        value: median(beside) / median(alone),
        limit: 1.2,
      },
    ];
  } finally {
    await program.remove();
  }
}

/** How long each call took that was made until the system had answered, or some without a question. */
function timeCalls(page: Page, isAsked: boolean): Promise<number[]> {
  return page.evaluate(async (isAsked) => {
    const times: number[] = [];
    let isAnswered = !isAsked;
    if (isAsked) {
      window.tovane?.defaultBrowser?.isDefault().finally(() => {
        isAnswered = true;
      });
    }
    while (!isAnswered || times.length < 20) {
      const startedAt = performance.now();
      await window.tovane?.window?.getId?.();
      times.push(performance.now() - startedAt);
    }
    return times;
  }, isAsked);
}
