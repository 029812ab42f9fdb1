import { runInAction } from "mobx";
import type { Statement } from "../../../../sync/queries/sql.ts";
import {
  createStreamStateTable,
  deleteMirrorMessages,
  deleteStaleCursors,
  deleteStreamCursor,
  isMirrorAbandonedBy,
  isReplacedMirror,
  isSavedMirrorIn,
  selectReplacedMirrors,
} from "../../../../sync/queries/stream-mirror.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { writeAll } from "../../../ground/db/sql-writer.ts";
import { Disposers } from "../../../ground/stores/disposers.ts";
import type { RuntimeModule } from "../../../ground/stores/runtime-module.ts";

/** A copy whose saved message has not come by then will not be needed any more. */
const orphanAgeMs = 3_600_000;

/** Deletes the local copies of live replies once they have served. Never fails. */
export class LocalMessageCacheEvictor implements RuntimeModule {
  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {}

  init() {
    const onRows = (rows: unknown[]) => {
      if (rows.length > 0) void this.evictAll();
    };
    this.disposers.add(this.runtime.db.watchRows(...selectReplacedMirrors, onRows, runInAction));
    void this.evictAll();
  }

  close() {
    this.disposers.dispose();
  }

  evictAll(): Promise<void> {
    return this.run([
      ...deleteMirrorMessages(isReplacedMirror),
      ...deleteMirrorMessages(isMirrorAbandonedBy(Date.now() - orphanAgeMs)),
      deleteStaleCursors,
    ]);
  }

  evictThread(threadId: string): Promise<void> {
    return this.run([
      ...deleteMirrorMessages(isSavedMirrorIn(threadId)),
      deleteStreamCursor(threadId),
    ]);
  }

  /** In one transaction: a cursor must not outlive the segments in front of it. */
  private async run(statements: Statement[]): Promise<void> {
    try {
      await writeAll(this.runtime.db, [createStreamStateTable, ...statements]);
    } catch {
      // What is left goes the next time.
    }
  }
}
