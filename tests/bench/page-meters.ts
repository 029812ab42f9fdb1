import type { Page } from "playwright-core";

export function countFrames(page: Page, ms: number): Promise<number> {
  return page.evaluate(async (ms) => {
    let count = 0;
    for (const end = performance.now() + ms; performance.now() < end; count++) {
      await new Promise(requestAnimationFrame);
    }
    return count;
  }, ms);
}

/** Answers what reads for how many milliseconds the page's own script has run. */
export async function watchScriptTime(page: Page): Promise<() => Promise<number>> {
  const devtools = await page.context().newCDPSession(page);
  await devtools.send("Performance.enable", { timeDomain: "threadTicks" });
  return async () => {
    const { metrics } = await devtools.send("Performance.getMetrics");
    return (metrics.find(({ name }) => name === "ScriptDuration")?.value ?? 0) * 1000;
  };
}

/** The script that a page runs by itself in so many milliseconds: faces blink, and clocks go on. */
export async function idleScriptMs(page: Page, waitMs: number): Promise<number> {
  const sampleMs = 4000;
  const scriptMs = await watchScriptTime(page);
  const before = await scriptMs();
  await page.waitForTimeout(sampleMs);
  return (((await scriptMs()) - before) * waitMs) / sampleMs;
}

export async function metricsOf(page: Page): Promise<(name: string) => Promise<number>> {
  const session = await page.context().newCDPSession(page);
  await session.send("Performance.enable");
  return async (name) => {
    const { metrics } = await session.send("Performance.getMetrics");
    const metric = metrics.find((metric) => metric.name === name);
    if (!metric) throw new Error(`The browser has no metric ${name}`);
    return metric.value;
  };
}
