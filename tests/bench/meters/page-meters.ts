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

const frameMs = 1000 / 60;
/** What a frame passes through, one after the other. */
const frameThreads = ["CrRendererMain", "Compositor", "VizCompositorThread", "CrGpuMain"];

/**
 * The share of frames that a page loses by its own work while something happens: those for which one thread needs
 * longer than a frame lasts. It counts time on a processor, so that a busy machine loses none.
 */
export async function lostFrames(page: Page, act: () => Promise<void>): Promise<number> {
  const session = await page.context().newCDPSession(page);
  const events: TraceEvent[] = [];
  session.on("Tracing.dataCollected", ({ value }) =>
    events.push(...(value as unknown as TraceEvent[])),
  );
  const ended = new Promise((resolve) => session.once("Tracing.tracingComplete", resolve));
  const includedCategories = ["toplevel", "disabled-by-default-devtools.timeline.frame"];
  await session.send("Tracing.start", { traceConfig: { includedCategories } });
  await act();
  await session.send("Tracing.end");
  await ended;
  await session.detach();

  const frames = events
    .filter(({ name }) => name === "BeginMainThreadFrame")
    .map(({ ts }) => ts)
    .sort((one, other) => one - other);
  if (frames.length === 0) throw new Error("The trace has no frames");
  const threads = events
    .filter(({ name, args }) => name === "thread_name" && frameThreads.includes(args.name ?? ""))
    .map(({ pid, tid }) => workOfFrames(frames, tasksOf(events, pid, tid)));
  const lost = frames.map((_, frame) =>
    Math.max(...threads.map((work) => Math.floor((work[frame] ?? 0) / frameMs))),
  );
  const lostCount = lost.reduce((sum, count) => sum + count, 0);
  return lostCount / (frames.length + lostCount);
}

/** Times are in microseconds; `tdur` is that on a processor. */
interface TraceEvent {
  name: string;
  pid: number;
  tid: number;
  ts: number;
  tdur?: number;
  args: { name?: string };
}

function tasksOf(events: TraceEvent[], pid: number, tid: number): TraceEvent[] {
  return events
    .filter((event) => event.name === "ThreadControllerImpl::RunTask")
    .filter((event) => event.pid === pid && event.tid === tid)
    .sort((one, other) => one.ts - other.ts);
}

/** How many milliseconds a thread worked from the start of each frame to that of the next. */
function workOfFrames(frames: number[], tasks: TraceEvent[]): number[] {
  const work = frames.map(() => 0);
  let frame = 0;
  for (const { ts, tdur = 0 } of tasks) {
    while (Number(frames[frame + 1]) <= ts) frame++;
    work[frame] = Number(work[frame]) + tdur / 1000;
  }
  return work;
}
