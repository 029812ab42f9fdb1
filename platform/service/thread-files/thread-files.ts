import { randomInt } from "node:crypto";
import type { Clock } from "../contract.ts";
import type { Database } from "../database.ts";
import { alike } from "../files/alike-names.ts";
import type { StoredFile } from "../stored-file.ts";

/** Such paths lie in none of the places of the drive. */
const uploadsFolder = ".tovane/uploads/";

export function isUpload(path: string): boolean {
  return path.startsWith(uploadsFolder);
}

/** What members have uploaded to a space: the files of their messages, and its logo. */
export class ThreadFiles {
  constructor(
    private readonly database: Database,
    private readonly clock: Clock,
  ) {}

  /** Answers the file's path. Clients keep what they once got under a path, so none is used twice. */
  store(spaceId: string, name: string, { mimeType, content }: StoredFile): string {
    const segment = name.replace(/[/\\\p{Cc}]/gu, "_");
    for (;;) {
      // Else other members would find it by its name and the time.
      const secret = String(randomInt(1e12)).padStart(12, "0");
      const path = `${uploadsFolder}${this.clock.now()}${secret}-${segment}`;
      const { changes } = this.database.run(
        "INSERT OR IGNORE INTO thread_files VALUES (?, ?, ?, ?)",
        [spaceId, path, mimeType, content],
      );
      if (changes > 0) return path;
    }
  }

  /** False when there is no such file. */
  change(spaceId: string, path: string, content: StoredFile["content"]): boolean {
    const { changes } = this.database.run(
      "UPDATE thread_files SET content = ? WHERE space_id = ? AND path = ?",
      [content, spaceId, path],
    );
    return changes > 0;
  }

  read(spaceId: string, path: string): StoredFile | null {
    const [file] = this.database.all(
      "SELECT mime_type AS mimeType, content FROM thread_files WHERE space_id = ? AND path = ?",
      [spaceId, path],
    );
    return (file as StoredFile | undefined) ?? null;
  }

  /** As `read`, also by a name that only reads the same. */
  find(spaceId: string, path: string): StoredFile | null {
    const start = path.slice(0, path.indexOf("-") + 1);
    const found = this.database.all(
      "SELECT path FROM thread_files WHERE space_id = ? AND path >= ? AND path < ? || char(0x10FFFF)",
      [spaceId, start, start],
    );
    const stored = found.find((file) => alike(String(file.path)) === alike(path));
    return stored ? this.read(spaceId, String(stored.path)) : null;
  }
}
