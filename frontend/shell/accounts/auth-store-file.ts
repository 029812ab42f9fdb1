import { renameSync } from "node:fs";
import { readStore, writeStore } from "#shared/local-auth/auth-file.ts";
import { emptyStore, type LocalAuthStore } from "#shared/local-auth/local-auth.ts";
import { toError } from "#shared/to-error.ts";

/** Answers the store that it was given when there is nothing to change. */
type Change = (store: LocalAuthStore) => LocalAuthStore;

/**
 * The auth file as the shell holds it. Reads come from memory; a change starts from the file, which
 * other programs write too.
 */
export class AuthStoreFile {
  private kept: LocalAuthStore | null = null;
  /** Changes whose write has failed; the next write makes up for them. */
  private unwritten: Change[] = [];

  constructor(private readonly path: string) {}

  get store(): LocalAuthStore {
    try {
      this.kept ??= readStore(this.path);
    } catch (error) {
      const { message } = toError(error);
      console.error("[AccountsRegistry] Corrupt auth.json — treating as empty:", message);
      this.kept = emptyStore();
    }
    return this.kept;
  }

  change(change: Change) {
    const { stored, isDamaged } = this.readAfresh();
    const changes = [...this.unwritten, change];
    this.kept = changes.reduce((store, next) => next(store), stored);
    if (this.kept === stored) return;
    this.unwritten = changes;
    if (isDamaged) this.setDamagedFileAside();
    writeStore(this.path, this.kept);
    this.unwritten = [];
  }

  /** Throws for a file that may be sound: to write over it would erase every account. */
  private readAfresh(): { stored: LocalAuthStore; isDamaged: boolean } {
    try {
      return { stored: readStore(this.path), isDamaged: false };
    } catch (error) {
      if (!(error instanceof SyntaxError)) throw error;
      return { stored: this.store, isDamaged: true };
    }
  }

  private setDamagedFileAside() {
    const time = new Date().toISOString().replaceAll(":", "-");
    renameSync(this.path, `${this.path}.damaged-${time}`);
  }
}
