import { accessSync, constants } from "node:fs";
import { delimiter, resolve } from "node:path";

/**
 * The last one is where macOS has it, which puts it on no PATH. Google Chrome lies beside it, but is the user's own there:
 * while a program of ours has it run without a window, no link from elsewhere opens.
 */
export const browserNames = [
  "chromium",
  "chromium-browser",
  "google-chrome",
  "google-chrome-stable",
  "/Applications/Chromium.app/Contents/MacOS/Chromium",
];

/** Where a program lies on the PATH. One that is named by its whole path lies there. */
export function findProgram(name: string): string | undefined {
  const folders = (process.env.PATH ?? "").split(delimiter);
  return folders.map((folder) => resolve(folder, name)).find(isExecutable);
}

export function isExecutable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
