import { EventEmitter } from "node:events";
import { expect, test } from "vitest";
import { TargetGone } from "#shared/device/chromium/devtools.ts";
import { printedLines, testShell } from "../testing.ts";
import {
  ignoreBrokenPipes,
  installConsoleFilter,
  installUncaughtLogs,
  logEndedProcesses,
} from "./process-logs.ts";

test.for<[isPackaged: boolean, level: string | undefined, printed: string]>([
  [true, undefined, ""],
  [true, "WARN", ""],
  [true, "warn", "error warn"],
  [true, "info", "error warn info log"],
  [false, "error", "error warn info log debug"],
])("packaged: %s, LOG_LEVEL=%s prints %j", ([isPackaged, LOG_LEVEL, expected]) => {
  const printed: unknown[] = [];
  const print = (text: unknown) => printed.push(text);
  const target = { error: print, warn: print, info: print, log: print, debug: print };
  installConsoleFilter(target, { isPackaged, variables: { LOG_LEVEL } });
  for (const [name, operation] of Object.entries(target)) operation(name);
  expect(printed.join(" ")).toBe(expected);
});

test("a broken pipe is no error, and any other stays one", () => {
  const stream = new EventEmitter();
  ignoreBrokenPipes([stream]);
  const fail = (code: string) => () => stream.emit("error", Object.assign(new Error(), { code }));
  expect(fail("EPIPE")).not.toThrow();
  expect(fail("ENOSPC")).toThrow();
});

test("a page that closes during a call is no fault, and all else is told", () => {
  const lines = printedLines();
  const process = new EventEmitter();
  installUncaughtLogs(process);
  process.emit("unhandledRejection", new TargetGone("Page.enable"));
  expect(lines).toEqual([]);
  process.emit("unhandledRejection", new Error("Broken"));
  expect(lines).toEqual([expect.stringContaining("Broken")]);
});

test("the line for an ended page keeps the secrets of its address", async () => {
  const lines = printedLines();
  const { host, shell } = testShell();
  logEndedProcesses(host.app, shell.environment);
  const { page } = host.windows.create({ width: 1, height: 1, show: false, page: { role: "app" } });
  await page.loadURL("https://me:word@preview.example/app?token=secret#secret");
  host.fire(page, "render-process-gone", { reason: "crashed", exitCode: 5 });
  expect(lines).toEqual([
    '[app render-process-gone] url=https://preview.example/app {"reason":"crashed","exitCode":5}',
  ]);
});
