import { type ChildProcess, spawn } from "node:child_process";
import type { Readable, Writable } from "node:stream";
import { setTimeout as wait } from "node:timers/promises";
import { DevTools } from "./devtools.ts";
import { findProgram, isExecutable } from "./find-program.ts";

const names = ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable"];

/** How Chromium ends where another one uses its folder: it has told that one, or could not. */
const inUseCodes = [0, 21];
/** The browser of a program that was killed still writes what its pages have stored. */
const predecessorMs = 30_000;
const pauseMs = 100;

export interface BrowserProcess {
  devTools: DevTools;
  process: ChildProcess;
}

/** Chromium ends by itself when this process does: its pipe closes then. */
export async function startBrowser(
  program: string,
  args: string[],
  environment: Record<string, string>,
): Promise<BrowserProcess> {
  const giveUpAt = Date.now() + predecessorMs;
  while (Date.now() < giveUpAt) {
    const started = await startOnce(program, args, environment);
    if (started) return started;
    await wait(pauseMs);
  }
  throw new Error(`Another Chromium (${program}) uses the folder of this program.`);
}

/** Null while another one uses its folder. */
async function startOnce(
  program: string,
  args: string[],
  environment: Record<string, string>,
): Promise<BrowserProcess | null> {
  const child = spawn(program, args, {
    env: { ...process.env, ...environment },
    stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
    // A terminal signals its whole group, and would end the process for storage before it has written.
    detached: true,
  });
  const [, , , output, input] = child.stdio;
  const devTools = new DevTools(output as Writable, input as Readable);
  const ended = new Promise<null>((resolve, reject) => {
    const fail = () => reject(new Error(`Chromium (${program}) did not start.`));
    child.once("error", fail);
    child.once("exit", (code) => (inUseCodes.includes(code ?? -1) ? resolve(null) : fail()));
  });
  const started = devTools.browser.send("Browser.getVersion").then(
    () => ({ devTools, process: child }),
    // Its line closes first.
    () => ended,
  );
  return Promise.race([started, ended]);
}

export function findBrowser(): string {
  const chosen = process.env.CHROMIUM_PATH;
  const found = chosen ? isExecutable(chosen) && chosen : names.map(findProgram).find(Boolean);
  if (found) return found;
  throw new Error(
    "Chromium is missing: install the package chromium, or set CHROMIUM_PATH to its program.",
  );
}
