/*
 * Puts shell scripts under the names of browsers into the `PATH` and checks which one
 * `startOwnBrowser` settles on. A script counts as started once it has answered the first call,
 * read from descriptor 3, on descriptor 4. All starts share one data folder, so the program noted
 * by one decides what the next tries.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { startOwnBrowser } from "./own-browser.ts";

/** Takes its folder and answers the first call, as Chromium does once it has started. */
const working = `for last; do :; done
ln -sf machine-1 "\${last#--user-data-dir=}/SingletonLock"
head -c 1 <&3 >/dev/null
printf '{"id":1,"result":{}}\\0' >&4`;
/** Has its own folder in place of the one that it may not open. */
const astray = working.replace("ln -sf", ": ln -sf");
const confined = "echo Permission denied >&2\nexit 21";

test("the first Chromium that can write to the program's folder stays the one, as long as it is there", async () => {
  const folder = mkdtempSync(join(tmpdir(), "own-browser-"));
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true });
  });
  vi.stubEnv("CHROMIUM_PATH", "");
  vi.stubEnv("PATH", [folder, "/usr/bin", "/bin"].join(delimiter));
  const install = (name: string, script: string) =>
    writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  const start = async () => {
    const { process } = await startOwnBrowser(join(folder, "data"), [], {});
    return process.spawnfile;
  };

  install("chromium", confined);
  install("chromium-browser", astray);
  install("google-chrome", confined);
  install("google-chrome-stable", confined);
  // All four fail, and the error of the first is the one kept. Its second line, from the script's
  // stderr, moves behind the advice.
  await expect(start()).rejects.toThrow(
    /chromium\) did not start\. CHROMIUM_PATH .*: ELECTRON_USER_DATA_DIR=\/[^.]+\nPermission denied$/,
  );
  // The failed round has left no note, so the search begins again at `chromium`.
  install("google-chrome", working);
  expect(await start()).toBe(join(folder, "google-chrome"));
  install("chromium", working);
  // `chromium` would work now and comes earlier, but the noted program is the only candidate while
  // it is executable.
  expect(await start()).toBe(join(folder, "google-chrome"));
  rmSync(join(folder, "google-chrome"));
  expect(await start()).toBe(join(folder, "chromium"));
});
