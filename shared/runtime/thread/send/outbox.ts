import { parseRecord } from "../../../json.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { PendingSend } from "./pending-send.ts";

/**
 * A user's pending sends in the storage that all windows share. That is written at once, so it holds
 * a message while the database is still asked to; and it holds what no row does: the files that are
 * not uploaded yet, and what an edit replaces.
 */
export class Outbox {
  private readonly key: string;

  constructor(
    private readonly runtime: AppRuntime,
    userId: string,
  ) {
    this.key = `tovane:${runtime.env}:u:${userId}:outbox`;
  }

  /** Oldest first. */
  all(): PendingSend[] {
    return Object.values(this.read());
  }

  get(messageId: string): PendingSend | undefined {
    return this.read()[messageId];
  }

  put(pending: PendingSend) {
    // Local URLs end with their page.
    const files = pending.files.map((file) => ({ ...file, localUrl: "" }));
    this.write({ ...this.read(), [pending.messageId]: { ...pending, files } });
  }

  remove(messageId: string) {
    const { [messageId]: _, ...others } = this.read();
    this.write(others);
  }

  clear() {
    this.write({});
  }

  private read() {
    const sends = parseRecord(this.runtime.baseStorage.get(this.key)) ?? {};
    return sends as Record<string, PendingSend>;
  }

  private write(sends: Record<string, PendingSend>) {
    const storage = this.runtime.baseStorage;
    if (Object.keys(sends).length > 0) storage.set(this.key, JSON.stringify(sends));
    else storage.remove(this.key);
  }
}
