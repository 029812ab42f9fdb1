import { readdirSync, readFileSync } from "node:fs";
import type { DevToolsSession } from "#shared/device/chromium/devtools.ts";
import type { ProcessMetrics } from "../../contract.ts";

/** The answer about a page that is closed meanwhile never comes, and others wait for theirs. */
const lookUpMs = 5000;

/** Linux counts the time of processes in these. */
const tickMs = 10;

const givenUp = () => new Promise<number>((resolve) => setTimeout(resolve, lookUpMs, 0).unref());

/** The program's processes as the system has them. */
export class Processes {
  /** By the page's target; null while it is looked up. */
  private readonly pageProcesses = new Map<string, number | null>();
  private lastLookUp: Promise<unknown> = Promise.resolve();

  /** The process of a page, or 0 until it is known. */
  idOf(targetId: string, session: Promise<DevToolsSession>): number {
    const known = this.pageProcesses.get(targetId);
    if (known === undefined && targetId) {
      this.pageProcesses.set(targetId, null);
      this.lastLookUp = this.lastLookUp.then(async () => {
        const found = session.then((opened) => findProcess(opened, targetId));
        const id = await Promise.race([found.catch(() => 0), givenUp()]);
        if (id) this.pageProcesses.set(targetId, id);
        else this.pageProcesses.delete(targetId);
      });
    }
    return known ?? 0;
  }

  /** A page that opens another site can get another process. */
  forget(targetId: string) {
    this.pageProcesses.delete(targetId);
  }

  /** How long a process has had a processor; null for one that is unknown or has ended. */
  computingMs(pid: number): number | null {
    // Its name, in brackets, can have spaces.
    const [, fields] = /\) (.*)/.exec(readProcess(pid, "stat")) ?? [];
    if (!fields) return null;
    const [user, system] = fields.split(" ").slice(11, 13).map(Number);
    return ((user ?? 0) + (system ?? 0)) * tickMs;
  }

  read(browserId: number): ProcessMetrics[] {
    return [process.pid, ...withDescendants(browserId)].flatMap((pid) => {
      const status = readProcess(pid, "status");
      const kilobytes = (name: string) =>
        Number(new RegExp(`${name}:\\s+(\\d+)`).exec(status)?.[1]);
      const workingSetKb = kilobytes("VmRSS");
      if (!workingSetKb) return [];
      const [, type = "browser"] = /--type=([\w-]+)/.exec(readProcess(pid, "cmdline")) ?? [];
      return { pid, type, workingSetKb, peakWorkingSetKb: kilobytes("VmHWM") };
    });
  }
}

function withDescendants(pid: number): number[] {
  const threads = attemptRead(() => readdirSync(`/proc/${pid}/task`)) ?? [];
  const children = threads.flatMap((thread) =>
    readProcess(pid, `task/${thread}/children`).split(" ").filter(Boolean).map(Number),
  );
  return [pid, ...children.flatMap(withDescendants)];
}

/** Empty for a process that has ended. */
function readProcess(pid: number, file: string): string {
  return attemptRead(() => readFileSync(`/proc/${pid}/${file}`, "utf8")) ?? "";
}

/** Null for what is not there, or no longer. */
export function attemptRead<Result>(read: () => Result): Result | null {
  try {
    return read();
  } catch {
    return null;
  }
}

interface TraceEvent {
  name: string;
  args: { data?: { frames?: { frame: string; processId?: number }[] } };
}

/** Only a trace names the process of a frame; it is ended as soon as it has begun. */
async function findProcess(session: DevToolsSession, targetId: string): Promise<number> {
  const events: TraceEvent[] = [];
  const ended = new Promise<void>((resolve) => {
    const stops = [
      session.on("Tracing.dataCollected", ({ value }) => events.push(...(value as TraceEvent[]))),
      session.on("Tracing.tracingComplete", () => {
        for (const stop of stops) stop();
        resolve();
      }),
    ];
  });
  const includedCategories = ["disabled-by-default-devtools.timeline"];
  await session.send("Tracing.start", {
    transferMode: "ReportEvents",
    tracingBackend: "chrome",
    traceConfig: { includedCategories, excludedCategories: ["*"] },
  });
  await session.send("Tracing.end");
  await ended;
  const frames = events.flatMap(({ args }) => args.data?.frames ?? []);
  return frames.find(({ frame }) => frame === targetId)?.processId ?? 0;
}
