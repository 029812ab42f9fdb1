import { readFileSync } from "node:fs";
import { homedir } from "node:os";
import { isAbsolute, join, resolve } from "node:path";

/** Where programs keep their user-data folders. */
export function appDataFolder(): string {
  return folderOf("XDG_CONFIG_HOME", join(homedir(), ".config"));
}

/** Where the desktop looks for the user's programs. */
export function programsFolder(): string {
  return folderOf("XDG_DATA_HOME", join(homedir(), ".local", "share"));
}

export function downloadsFolder(home: string, appData: string): string {
  try {
    const text = readFileSync(join(appData, "user-dirs.dirs"), "utf8");
    const [, path] = /^XDG_DOWNLOAD_DIR="(.+)"$/m.exec(text) ?? [];
    // Who wants no such folder has "$HOME/" there.
    if (path) return resolve(path.replace("$HOME", home));
  } catch {
    // No such settings: the usual folder.
  }
  return join(home, "Downloads");
}

/** Relative values of such variables do not count. */
function folderOf(variable: string, otherwise: string): string {
  const value = process.env[variable];
  return value && isAbsolute(value) ? value : otherwise;
}
