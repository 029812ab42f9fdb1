import type { AppRuntime } from "../../../app-runtime.ts";
import type { UnsentEntries } from "../../../ground/unsent/unsent-entries.ts";
import type { PendingSend } from "./pending-send.ts";

/**
 * A user's pending sends, for all windows. They are stored at once, so they hold a message while the
 * database is still asked to; and they hold what no row does: the files that are not uploaded yet, and
 * what an edit replaces.
 */
export class Outbox {
  private readonly entries: UnsentEntries<PendingSend>;

  constructor({ unsent }: AppRuntime, userId: string) {
    this.entries = unsent.entriesOf(userId, "outbox");
  }

  /** Oldest first. */
  all(): PendingSend[] {
    const sends = this.entries.ids().map((messageId) => this.get(messageId));
    return sends.filter((send) => send !== undefined).sort((a, b) => a.createdAt - b.createdAt);
  }

  get(messageId: string): PendingSend | undefined {
    return this.entries.get(messageId);
  }

  put(pending: PendingSend) {
    // Local URLs end with their page.
    const files = pending.files.map((file) => ({ ...file, localUrl: "" }));
    this.entries.put(pending.messageId, { ...pending, files });
  }

  remove(messageId: string) {
    this.entries.remove(messageId);
  }
}
