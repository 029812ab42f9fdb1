import { DesktopProgram } from "../helpers/desktop-program.ts";
import { emptyThread } from "../helpers/page/thread-pane.ts";
import type { ServiceProcess } from "../helpers/service-process.ts";
import type { Figure } from "./bench.ts";

const elements = 10_000;
/** The best of several counts: other programs can only make one worse. */
const counts = 7;

/** What a web page loses while the agent reads it. */
export async function measurePageSnapshot({ url, data }: ServiceProcess): Promise<Figure[]> {
  const program = new DesktopProgram(url, data);
  try {
    await program.storeAccount();
    const page = await program.start();
    await emptyThread(page).waitFor();
    const address = `http://one.localhost:${new URL(url).port}/form`;
    const browserTabId = await page.evaluate(
      (url) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url }),
      address,
    );
    const site = await program.view();
    await site.getByRole("button", { name: "Sign" }).waitFor();
    await site.evaluate((count) => {
      // A longer answer is cut, and the rest of the page is not looked at.
      const text = "<p><i></i></p>".repeat(count / 2);
      document.body.insertAdjacentHTML("beforeend", `${text}<p>The end</p>`);
    }, elements);
    const missed: number[] = [];
    for (let count = 0; count < counts; count++) {
      const frames = site.evaluate(countMissedFrames);
      await page.evaluate(async (browserTabId) => {
        const input = { action: "snapshot", browserTabId };
        const call = { toolCallId: "bench", toolName: "browser", input };
        const context = { source: "api" as const };
        const answer = await window.__TOVANE_RUNTIME__?.toolExecutor.execute({ ...call, context });
        if (!answer?.content.endsWith("The end")) throw new Error(answer?.content);
      }, browserTabId);
      missed.push(await frames);
    }
    const name = `Frames that a page of ${elements} elements misses while the agent reads it`;
    return [{ name, value: Math.min(...missed), limit: 3 }];
  } finally {
    await program.remove();
  }
}

/** In a second, within which the snapshot is taken. */
async function countMissedFrames(): Promise<number> {
  const times: number[] = [];
  for (const end = performance.now() + 1000; performance.now() < end; ) {
    times.push(await new Promise(requestAnimationFrame));
  }
  const steps = times.slice(1).map((time, index) => time - (times[index] ?? time));
  const usual = steps.toSorted((one, other) => one - other)[Math.floor(steps.length / 2)] ?? 16;
  return steps.reduce((missed, step) => missed + Math.max(0, Math.round(step / usual) - 1), 0);
}
