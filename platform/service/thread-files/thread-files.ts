import type { Clock } from "../contract.ts";
import type { Database } from "../database.ts";
import type { StoredFile } from "../stored-file.ts";

/** What members have uploaded to a space: the files of their messages, and its logo. */
export class ThreadFiles {
  constructor(
    private readonly database: Database,
    private readonly clock: Clock,
  ) {}

  /** Answers the file's path. Clients keep what they once got under a path, so none is used twice. */
  store(spaceId: string, name: string, { mimeType, content }: StoredFile): string {
    const segment = name.replace(/[/\\\p{Cc}]/gu, "_");
    for (let time = this.clock.now(); ; time++) {
      const path = `.tovane/uploads/${time}-${segment}`;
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
}
