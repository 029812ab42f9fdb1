import { appendFileSync } from "node:fs";
import type { EventEmitter } from "node:stream";
import type { App } from "#platform/desktop/contract.ts";
import { attempt } from "#shared/attempt.ts";
import { TargetGone } from "#shared/device/chromium/devtools.ts";
import { ownValue } from "#shared/json.ts";
import { addressForLog } from "../windows/loading/shell-page-url.ts";
import type { Launch, ShellEnvironment } from "./environment.ts";

const logLevels = { error: 1, warn: 2, info: 3, debug: 4 };
const neededLevels = { ...logLevels, log: logLevels.info };

const extensionDebugLog = "/tmp/tovane-extension-debug.log";

/** A packaged build is silent unless `LOG_LEVEL` asks; any other prints everything. */
export function installConsoleFilter(
  target: Record<keyof typeof neededLevels, (...values: unknown[]) => void>,
  { isPackaged, variables }: Pick<Launch, "isPackaged" | "variables">,
) {
  if (!isPackaged) return;
  const level = ownValue(logLevels, variables.LOG_LEVEL ?? "") ?? 0;
  for (const [operation, needed] of Object.entries(neededLevels)) {
    if (level < needed) target[operation as keyof typeof neededLevels] = () => {};
  }
}

/** Extensions declare permissions that only the extension runtime supplies, and are warned of each. */
export function installWarningFilter(process: EventEmitter) {
  process.removeAllListeners("warning");
  process.on("warning", (warning: Error) => {
    if (warning.name !== "ExtensionLoadWarning") console.warn(warning.stack ?? warning);
  });
}

/** The program lives on: a fault in one window's code must not take the others along. */
export function installUncaughtLogs(process: EventEmitter) {
  for (const event of ["uncaughtException", "unhandledRejection"]) {
    process.on(event, (thrown: unknown) => {
      if (thrown instanceof TargetGone) return;
      const tag = `[main:${event}]`;
      if (!(thrown instanceof Error)) return console.error(tag, "", thrown, "\n", "");
      console.error(tag, thrown.name, thrown.message, "\n", thrown.stack ?? thrown);
    });
  }
}

/** Whoever has started the program may stop reading long before it ends. */
export function ignoreBrokenPipes(streams: EventEmitter[]) {
  for (const stream of streams) {
    stream.on("error", (error: NodeJS.ErrnoException) => {
      if (error.code !== "EPIPE") throw error;
    });
  }
}

export function logEndedProcesses(app: App, { debugsExtensions }: ShellEnvironment) {
  const log = (line: string) => {
    console.error(line);
    if (debugsExtensions) attempt(() => appendFileSync(extensionDebugLog, `${line}\n`));
  };
  app.on("child-process-gone", ({ type, reason, exitCode, serviceName, name }) => {
    const record = { type, reason, exitCode, serviceName, name };
    log(`[app child-process-gone] ${JSON.stringify(record)}`);
  });
  app.on("render-process-gone", (page, details) => {
    const url = addressForLog(attempt(() => page.getURL()));
    log(`[app render-process-gone] url=${url} ${JSON.stringify(details)}`);
  });
}
