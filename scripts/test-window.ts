import { spawnSync } from "node:child_process";
import { ensureChromium, ensurePrograms } from "../tests/helpers/chromium.ts";
import { startDisplay } from "../tests/helpers/display.ts";

// Runs the tests of the desktop host in real windows, on a display of its own that nobody sees.

let endDisplay = () => {};

try {
  ensureChromium();
  ensurePrograms(["zenity", "weston", "Xwayland"]);
  endDisplay = await startDisplay();
  const env = { ...process.env, DESKTOP_TEST_WINDOW: "1" };
  // One after the other: all windows of a display share its keyboard.
  const tests = ["run", "--no-file-parallelism", "platform/desktop", ...process.argv.slice(2)];
  process.exitCode = spawnSync("vitest", tests, { env, stdio: "inherit" }).status ?? 1;
} catch (error) {
  console.error((error as Error).message);
  process.exitCode = 1;
} finally {
  endDisplay();
}
