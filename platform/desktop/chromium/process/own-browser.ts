import { existsSync, mkdirSync, readFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import {
  type BrowserProcess,
  findBrowsers,
  isOpen,
  startBrowser,
} from "#shared/device/chromium/browser-process.ts";
import { isExecutable } from "#shared/device/chromium/find-program.ts";
import { replaceFile } from "#shared/device/flushed-files.ts";
import { noteMachine, removeLeftLock } from "./left-lock.ts";

/**
 * Starts the Chromium that keeps the pages' data in a folder of the program. One that is confined may not write there, as
 * that of some systems, and then the next one is tried. But from the first start on it stays the same: another one can't
 * read its cookies, and all sites would be signed out.
 */
export async function startOwnBrowser(
  userData: string,
  args: string[],
  environment: Record<string, string>,
): Promise<BrowserProcess> {
  const folder = join(userData, "Chromium");
  const note = join(userData, "chromium-program");
  const noted = existsSync(note) ? readFileSync(note, "utf8") : "";
  // Else one that may not make it would not name it, and take another.
  mkdirSync(folder, { recursive: true });
  await removeLeftLock(userData, folder);
  let failure: Error | null = null;
  for (const program of candidates(folder, noted)) {
    try {
      const started = await startBrowser(program, folder, args, environment);
      if (isOpen(folder)) {
        if (program !== noted) replaceFile(note, program);
        noteMachine(userData);
        return started;
      }
      // It has opened the one in which its user browses, and is to write that to the end.
      started.devTools.browser.tell("Browser.close");
      throw new Error(`Chromium (${program}) may not write there.`);
    } catch (error) {
      failure ??= error as Error;
    }
  }
  const [sentence, ...lastWords] = String(failure?.message).split("\n");
  // That of Ubuntu may write into no hidden folder, and not into the one for temporary files.
  const allowed = join(homedir(), "Tovane");
  const waysOut = `CHROMIUM_PATH can name another one. If it may not write into ${userData}, this line in .env helps: ELECTRON_USER_DATA_DIR=${allowed}`;
  throw new Error([`${sentence} ${waysOut}`, ...lastWords].join("\n"));
}

function candidates(folder: string, noted: string): string[] {
  if (process.env.CHROMIUM_PATH) return findBrowsers();
  if (isExecutable(noted)) return [noted];
  // Before there was a note, it was always the first.
  const isOlder = !noted && existsSync(join(folder, "Local State"));
  return findBrowsers().slice(0, isOlder ? 1 : undefined);
}
