import { type ChildProcess, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import type { Readable } from "node:stream";
import { ensureChromium, ensurePrograms } from "../tests/helpers/chromium.ts";

// Runs the tests of the desktop host in real windows, on a display of its own that nobody sees.

const started: ChildProcess[] = [];

try {
  ensureChromium();
  ensurePrograms(["Xvfb", "openbox", "zenity", "xdotool", "weston", "Xwayland"]);
  const display = await startDisplay();
  const env = { ...process.env, DISPLAY: display, DESKTOP_TEST_WINDOW: "1" };
  started.push(spawn("openbox", { env, stdio: "ignore" }));
  // One after the other: all windows of a display share its keyboard.
  const tests = ["run", "--no-file-parallelism", "platform/desktop", ...process.argv.slice(2)];
  process.exitCode = spawnSync("vitest", tests, { env, stdio: "inherit" }).status ?? 1;
} catch (error) {
  console.error((error as Error).message);
  process.exitCode = 1;
} finally {
  for (const child of started.reverse()) child.kill();
}

/** The server takes a free number and tells it. */
async function startDisplay(): Promise<string> {
  const options = ["-displayfd", "3", "-screen", "0", "1600x1000x24", "-nolisten", "tcp"];
  const server = spawn("Xvfb", options, { stdio: ["ignore", "ignore", "ignore", "pipe"] });
  started.push(server);
  const [number] = await once(server.stdio[3] as Readable, "data");
  return `:${String(number).trim()}`;
}
