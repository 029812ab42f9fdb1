import type { WebSocket } from "ws";
import {
  type BrowserProcess,
  findBrowser,
  startBrowser,
} from "#shared/device/chromium/browser-process.ts";
import { guardGroup } from "#shared/device/process-guard.ts";

export const screenSize = { width: 1280, height: 800 };

export type ScreenProtocol = "native" | "vnc";

/** The running screen of a computer, which any number of viewers share. */
export interface Screen {
  readonly protocol: ScreenProtocol;
  /** The name of its X display, if it is one. */
  readonly display: string;
  /** What a program needs to show its windows there. */
  readonly environment?: Record<string, string>;
  /** Settles once nothing of it runs any more. */
  readonly ended: Promise<void>;
  /** The socket leaves by its end. */
  show(socket: WebSocket): void;
  close(): void;
}

export interface ScreenStart {
  /** The page that it shows. */
  address: string;
  /** Holds all that it writes, and goes with it. */
  folder: string;
  now(): number;
}

/** Chromium on either kind of screen. It ends with this process at the latest. */
export async function startScreenBrowser(
  folder: string,
  ownArguments: string[],
  environment: Record<string, string> = {},
): Promise<BrowserProcess> {
  const args = [
    "--remote-debugging-pipe",
    `--window-size=${screenSize.width},${screenSize.height}`,
    "--no-first-run",
    "--no-default-browser-check",
    "--disable-background-networking",
    "--disable-component-update",
    // Chromium's sandbox does not work for this user, and without the second it would say so on the screen.
    ...(process.getuid?.() === 0 ? ["--no-sandbox", "--test-type"] : []),
    ...ownArguments,
  ];
  const browser = await startBrowser(findBrowser(), `${folder}/browser`, args, environment);
  // It hears of that by its pipe too, but then takes its time, and writes into the folder.
  browser.process.once("exit", guardGroup(Number(browser.process.pid)));
  return browser;
}
