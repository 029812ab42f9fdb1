import { spawn } from "node:child_process";
import { once } from "node:events";
import type { Readable } from "node:stream";
import { ensurePrograms } from "./chromium.ts";

/**
 * A display that nobody sees, with a window manager. This process, and all that it starts, is on it until it ends by the
 * answer.
 */
export async function startDisplay(): Promise<() => void> {
  ensurePrograms(["Xvfb", "openbox", "xdotool"]);
  // The server takes a free number and tells it.
  const options = ["-displayfd", "3", "-screen", "0", "1600x1000x24", "-nolisten", "tcp"];
  const server = spawn("Xvfb", options, { stdio: ["ignore", "ignore", "ignore", "pipe"] });
  const [number] = await once(server.stdio[3] as Readable, "data");
  const { DISPLAY } = process.env;
  process.env.DISPLAY = `:${String(number).trim()}`;
  const manager = spawn("openbox", { stdio: "ignore" });
  return () => {
    manager.kill();
    server.kill();
    if (DISPLAY) process.env.DISPLAY = DISPLAY;
    else delete process.env.DISPLAY;
  };
}
