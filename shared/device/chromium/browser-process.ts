import { type ChildProcess, spawn } from "node:child_process";
import { lstatSync } from "node:fs";
import { join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { setTimeout as wait } from "node:timers/promises";
import { attempt } from "../../attempt.ts";
import { DevTools } from "./devtools.ts";
import { browserNames, findProgram, isExecutable } from "./find-program.ts";

/** How Chromium ends where another one uses its folder: it has told that one, or could not. */
const inUseCodes = [0, 21];
/** The browser of a program that was killed still writes what its pages have stored. */
const predecessorMs = 30_000;
const pauseMs = 100;

const maxSaidLength = 4000;

export interface BrowserProcess {
  devTools: DevTools;
  process: ChildProcess;
}

/**
 * Chromium keeps its data in the folder, and ends by itself when this process does: its pipe closes then. Rejects with a
 * sentence, and what Chromium has said last.
 */
export async function startBrowser(
  program: string,
  folder: string,
  args: string[],
  environment: Record<string, string>,
): Promise<BrowserProcess> {
  const giveUpAt = Date.now() + predecessorMs;
  while (Date.now() < giveUpAt) {
    const started = await startOnce(program, folder, args, environment);
    if (started) return started;
    await wait(pauseMs);
  }
  throw new Error(`Another Chromium (${program}) uses the folder of this program.`);
}

/** Null while another one uses its folder. */
async function startOnce(
  program: string,
  folder: string,
  args: string[],
  environment: Record<string, string>,
): Promise<BrowserProcess | null> {
  const wasOpen = isOpen(folder);
  const child = spawn(program, [...args, `--user-data-dir=${folder}`], {
    env: { ...process.env, ...environment },
    stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
    // A terminal signals its whole group, and would end the process for storage before it has written.
    detached: true,
  });
  const [, , , output, input] = child.stdio;
  let said = "";
  child.stderr?.on("data", (text) => {
    said = `${said}${text}`.slice(-maxSaidLength);
  });
  const devTools = new DevTools(output as Writable, input as Readable);
  const ended = new Promise<null>((resolve, reject) => {
    const fail = () => reject(new Error(`Chromium (${program}) did not start.${lastWords(said)}`));
    child.once("error", fail);
    child.once("exit", (code) => {
      // Where it may not write, it ends the same way.
      if (wasOpen && inUseCodes.includes(code ?? -1)) resolve(null);
      // Its last words are still on their way.
      else setTimeout(fail, pauseMs);
    });
  });
  const started = devTools.browser.send("Browser.getVersion").then(
    () => ({ devTools, process: child }),
    // Its line closes first.
    () => ended,
  );
  return Promise.race([started, ended]);
}

/** Whether a Chromium has the folder, or had it when it was killed. */
export function isOpen(folder: string): boolean {
  return attempt(() => lstatSync(join(folder, "SingletonLock"))) !== undefined;
}

/** Without the places in its code. What its helpers say is only that it has gone. */
function lastWords(said: string): string {
  const lines = said.split("\n").filter((line) => line && !/zygote_|crashpad|dbus\//.test(line));
  return lines
    .slice(-3)
    .map((line) => `\n${line.replace(/^\[.*?\] /, "")}`)
    .join("");
}

/** The first one that is installed, unless the environment names another. */
export function findBrowser(): string {
  return findBrowsers()[0] as string;
}

/** All that would do, and at least one. */
export function findBrowsers(): string[] {
  const chosen = process.env.CHROMIUM_PATH;
  const found = chosen
    ? [chosen].filter(isExecutable)
    : browserNames.flatMap((name) => findProgram(name) ?? []);
  if (found.length > 0) return found;
  throw new Error(
    "Chromium is missing: install the package chromium, or set CHROMIUM_PATH to its program.",
  );
}
