import { mkdirSync, rmSync, utimesSync } from "node:fs";
import { readdir, readFile, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { replaceFile } from "#shared/device/flushed-files.ts";

/** So long somebody may still open the tab of a shell that has ended with this program. */
const keptMs = 30 * 24 * 3_600_000;

/** What shells showed last: when this program ends, so do they, and their tabs open again later. */
export class KeptScreens {
  constructor(private readonly folder: string) {}

  /** The screen as a text, with a line below that says when its shell has ended. Empty when there is none. */
  async read(id: string): Promise<string> {
    const file = this.fileOf(id);
    const [text, stats] = await Promise.all([
      readFile(file, "utf8").catch(() => ""),
      stat(file).catch(() => null),
    ]);
    if (!text || !stats) return "";
    const endedAt = stats.mtime.toLocaleString([], { dateStyle: "medium", timeStyle: "short" });
    return `${text}\x1b[2m[The shell has ended: ${endedAt}]\x1b[m\r\n`;
  }

  /** Waits for nothing, so that this program can end with it. A screen of null is as it was. */
  write(id: string, screen: string | null) {
    const file = this.fileOf(id);
    try {
      if (screen === null) return utimesSync(file, new Date(), new Date());
      mkdirSync(this.folder, { recursive: true, mode: 0o700 });
      replaceFile(file, screen, { mode: 0o600 });
    } catch {
      // Without room on the disk the shells themselves go on.
    }
  }

  forget(id: string) {
    rmSync(this.fileOf(id), { force: true });
  }

  async forgetOld() {
    for (const name of await readdir(this.folder).catch(() => [])) {
      const file = join(this.folder, name);
      const stats = await stat(file).catch(() => null);
      if (stats && Date.now() - stats.mtimeMs > keptMs) await rm(file, { force: true });
    }
  }

  private fileOf(id: string): string {
    return join(this.folder, `${encodeURIComponent(id)}.screen`);
  }
}
