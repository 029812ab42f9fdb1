import { createHash } from "node:crypto";
import { cpSync, existsSync, mkdtempSync, readFileSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { findBrowser } from "#shared/device/chromium/browser-process.ts";

/**
 * Chromium installs the host page at its first start with a user-data folder, which takes it longer than all else there.
 * So the folders of tests are copies of one that has this behind it. Another Chromium or host page gets a new one.
 */
export function startedFolder(browser: string): string {
  const page = readFileSync(join(import.meta.dirname, "chromium/windows/host-page-server.ts"));
  const madeAt = statSync(browser).mtimeMs;
  const key = createHash("sha256").update(`${browser} ${madeAt}`).update(page).digest("hex");
  return join(import.meta.dirname, "../../node_modules/.cache", `chromium-${key.slice(0, 16)}`);
}

/** A user-data folder for the tests of one file. */
export function makeUserData(): string {
  const folder = mkdtempSync(join(tmpdir(), "host-"));
  const started = startedFolder(findBrowser());
  if (existsSync(started)) cpSync(started, folder, { recursive: true });
  return folder;
}
