import { execFileSync } from "node:child_process";
import { accessSync, constants } from "node:fs";
import { delimiter, join } from "node:path";

/** The shell draws the same pages and opens them four times as fast. */
const names = [
  "chromium-headless-shell",
  "chromium",
  "chromium-browser",
  "google-chrome",
  "google-chrome-stable",
];

/** The browser of the tests: `CHROMIUM_PATH`, else the first one on the PATH. */
export function findChromium(): string | undefined {
  if (process.env.CHROMIUM_PATH) return process.env.CHROMIUM_PATH;
  const folders = (process.env.PATH ?? "").split(delimiter);
  return names.flatMap((name) => folders.map((folder) => join(folder, name))).find(isExecutable);
}

/** Installs Debian's Chromium where the tests may do that; throws what to do elsewhere. */
export function ensureChromium() {
  if (findChromium()) return;
  if (process.getuid?.() !== 0) {
    throw new Error("The tests need Chromium: install it, or set CHROMIUM_PATH to its program.");
  }
  console.log("Installing Chromium for the tests …");
  execFileSync("apt-get", ["update", "-qq"]);
  execFileSync("apt-get", ["install", "-y", "-qq", "chromium", "chromium-headless-shell"], {
    stdio: "ignore",
  });
}

function isExecutable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
