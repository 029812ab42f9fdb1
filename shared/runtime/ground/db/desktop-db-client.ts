import type { SyncDatabase } from "../../../sync/engine.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { RuntimeOptions } from "../../runtime-options.ts";
import { SyncedDbClient } from "./synced-db-client.ts";
import type { SyncUploadLogEntry } from "./upload-log.ts";

const UPLOAD_LOG_LIMIT = 100;

/** The database client of every page, in browsers too: one file for each identity, opened by an engine loaded on demand. */
export class DesktopDbClient extends SyncedDbClient {
  private makeEngine: ((dbFilename: string) => SyncDatabase) | null = null;

  constructor(
    runtime: AppRuntime,
    private readonly options: Pick<RuntimeOptions, "syncServiceUrl" | "loadSyncEngine">,
  ) {
    const uploadLog: SyncUploadLogEntry[] = [];
    const onSyncOp = (entry: SyncUploadLogEntry) => {
      uploadLog.push(entry);
      if (uploadLog.length > UPLOAD_LOG_LIMIT) uploadLog.shift();
    };
    super(runtime, { endpoint: options.syncServiceUrl, onSyncOp });
    Object.assign(globalThis, { __SYNC_LOG__: uploadLog });
  }

  /** To call when the user may be about to enter an account, whose database then opens sooner. */
  prepareEngine() {
    // What fails here is tried again by the opening, which tells of it.
    this.options
      .loadSyncEngine()
      .then((engine) => engine.prepare?.())
      .catch(() => {});
  }

  /** The desktop shell calls it for an account that is removed. Rejects while a window has it open. */
  async deleteUserDatabase(userId: string): Promise<void> {
    const engine = await this.options.loadSyncEngine();
    await engine.deleteDatabase(this.dbFileName("user", userId));
  }

  protected override async loadEngine(): Promise<void> {
    if (this.makeEngine) return;
    const [engine, { SYNC_SCHEMA: schema }] = await Promise.all([
      this.options.loadSyncEngine(),
      import("../../../sync/schema.ts"),
    ]);
    this.makeEngine = (dbFilename) =>
      new engine.SyncDatabase({
        schema,
        database: { dbFilename },
        flags: { enableMultiTabs: false },
      });
  }

  override ensureEngine() {
    this.currentEngine ??= this.makeEngine?.(this.currentDbFilename()) ?? null;
    super.ensureEngine();
  }

  override engineIdentityKey(): string | null {
    const { session, computer } = this.runtime;
    return session.activeSession || computer.deviceComputerId ? this.currentDbFilename() : null;
  }

  currentDbFilename(): string {
    const { session, computer } = this.runtime;
    const active = session.activeSession;
    const userId = active?.type === "user" ? active.userId : session.user?.id;
    const computerId = computer.deviceComputerId;
    if (computerId && (active?.type === "computer" || !userId)) {
      return this.dbFileName("c", computerId);
    }
    if (userId) return this.dbFileName("user", userId);
    throw new Error("DesktopDbClient: no user or computer identity");
  }

  private dbFileName(kind: "user" | "c", id: string): string {
    return `tovane-${this.runtime.env}-${kind}-${id}.db`;
  }
}
