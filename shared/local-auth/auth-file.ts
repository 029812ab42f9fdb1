import { randomUUID } from "node:crypto";
import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { emptyStore, type LocalAuthStore, normalizeStore } from "./local-auth.ts";

// The file has no lock, so nothing here waits: the less time lies between a read and its write, the
// less likely it is that another program's change falls between them.

/** Where the programs of this device keep what they share. */
export function deviceHome(home?: string): string {
  return home || process.env.TOVANE_HOME || join(homedir(), ".tovane");
}

export function authFilePath({ home, env }: { home?: string; env?: string } = {}): string {
  return join(deviceHome(home), env || process.env.TOVANE_ENV || "prod", "auth.json");
}

/** Throws a `SyntaxError` for a file that is not JSON. */
export function readStore(path: string): LocalAuthStore {
  try {
    return normalizeStore(JSON.parse(readFileSync(path, "utf8")));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return emptyStore();
    throw error;
  }
}

/** Replaces the file in one step. Other programs may write at the same time, each to a file of its own. */
export function writeStore(path: string, store: LocalAuthStore): LocalAuthStore {
  const normal = normalizeStore(store);
  const temporary = `${path}.${randomUUID()}.tmp`;
  mkdirSync(dirname(path), { recursive: true });
  try {
    const options = { flag: "wx", mode: 0o600, flush: true };
    writeFileSync(temporary, `${JSON.stringify(normal, null, 2)}\n`, options);
    renameSync(temporary, path);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
  return normal;
}
