import { type ChildProcess, spawn } from "node:child_process";
import type { Readable, Writable } from "node:stream";
import { DevTools } from "./devtools.ts";
import { findProgram, isExecutable } from "./find-program.ts";

const names = ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable"];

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
  const child = spawn(program, args, {
    env: { ...process.env, ...environment },
    stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
    // A terminal signals its whole group, and would end the process for storage before it has written.
    detached: true,
  });
  const [, , , output, input] = child.stdio;
  const devTools = new DevTools(output as Writable, input as Readable);
  const failed = new Promise<never>((_, reject) => {
    const fail = () => reject(new Error(`Chromium (${program}) did not start.`));
    child.once("error", fail).once("exit", fail);
  });
  await Promise.race([devTools.browser.send("Browser.getVersion"), failed]);
  return { devTools, process: child };
}

export function findBrowser(): string {
  const chosen = process.env.CHROMIUM_PATH;
  const found = chosen ? isExecutable(chosen) && chosen : names.map(findProgram).find(Boolean);
  if (found) return found;
  throw new Error(
    "Chromium is missing: install the package chromium, or set CHROMIUM_PATH to its program.",
  );
}
