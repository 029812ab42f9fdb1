import { type ChildProcess, spawn } from "node:child_process";
import type { Readable, Writable } from "node:stream";
import { DevTools } from "./devtools.ts";
import { findProgram, isExecutable } from "./find-program.ts";

const names = ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable"];

/** Chromium's switches by name; those with a list as their value can be extended. */
export class Switches {
  private readonly values = new Map<string, string | undefined>([
    ["remote-debugging-pipe", undefined],
    ["no-startup-window", undefined],
    ["no-first-run", undefined],
    ["no-default-browser-check", undefined],
    ["disable-background-networking", undefined],
    ["disable-component-update", undefined],
    // What did not load is the shell's business.
    ["disable-auto-reload", undefined],
    // Windows that are not shown yet have to paint.
    ["disable-backgrounding-occluded-windows", undefined],
    ["enable-features", "IsolatedWebApps,IsolatedWebAppDevMode,ControlledFrame"],
    // The process that it keeps ready suits no partition of ours, and delays those that do.
    ["disable-features", "SpareRendererForSitePerProcess"],
  ]);

  constructor() {
    // Chromium's sandbox does not work for this user.
    if (process.getuid?.() === 0) this.set("no-sandbox");
  }

  set(name: string, value?: string) {
    const last = this.values.get(name);
    const isList = name.endsWith("-features") && last && value;
    this.values.set(name, isList ? `${last},${value}` : value);
  }

  toArguments(): string[] {
    return Array.from(this.values, ([name, value]) =>
      value === undefined ? `--${name}` : `--${name}=${value}`,
    );
  }
}

export interface BrowserProcess {
  devTools: DevTools;
  process: ChildProcess;
}

/** Chromium ends by itself when this process does: its pipe closes then. */
export async function startBrowser(
  program: string,
  switches: Switches,
  environment: Record<string, string>,
): Promise<BrowserProcess> {
  const child = spawn(program, switches.toArguments(), {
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

export function findDisplay(): string {
  if (process.env.DISPLAY) return process.env.DISPLAY;
  if (process.env.WAYLAND_DISPLAY)
    throw new Error("This Wayland session has no X server: install the package xwayland.");
  throw new Error("A display is missing: set DISPLAY to that of an X server, such as Xvfb.");
}
