import { plural, t } from "@lingui/core/macro";
import { action, computed, observable, observableRef, runInAction } from "mobx";
import type { SyncEngineStatus } from "../../../sync/engine.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import { Timer } from "../../ground/stores/timer.ts";

/** A local write that waits for its upload. */
export interface PendingChange {
  table: string;
  op: string;
  id: string;
}

/** Without a connection the queue only grows, and its length is on the screen. */
const pollMs = { transportUp: 30_000, transportDown: 5_000 };
/** A line that is back within this time was not worth a word. */
const outageGraceMs = 15_000;
const pendingChangesLimit = 500;

/** How the local database stands with the service: connection, first sync and waiting writes. */
export class SyncStatusStore implements RuntimeModule {
  @observable accessor connected = false;
  @observable accessor connecting = false;
  @observable accessor serviceBuild: number | undefined;
  @observable accessor hasSynced = false;
  @observable accessor priorityOneSynced = false;
  @observable accessor uploading = false;
  @observable accessor downloading = false;
  /** The engine is open and its status read; it need not have synced. */
  @observable accessor localReady = false;
  @observable accessor pendingUploadCount = 0;
  @observableRef accessor downloadError: Error | null = null;
  @observable accessor connectionOutageConfirmed = false;
  /** The head of the upload queue when `fetchPendingChanges` last read it. */
  @observableRef accessor pendingChanges: PendingChange[] = [];

  /** When the last line broke. */
  private lostAt = 0;
  /** Set while an engine is followed. */
  private stopListening: Disposer | null = null;
  private pollGeneration = 0;
  private readonly poll = new Timer();
  private readonly outageGrace = new Timer();

  constructor(private readonly runtime: AppRuntime) {}

  /** Follows the engine that is open now; called again for the engine of each session. */
  @action init() {
    this.close();
    const { db } = this.runtime;
    this.localReady = db.hasEngine;
    if (!db.hasEngine) return;
    this.stopListening = db.engine.registerListener({
      statusChanged: action((status: SyncEngineStatus) => {
        this.downloadError = status.dataFlowStatus.downloadError;
        this.takeStatus(status);
      }),
    });
    this.takeStatus(db.engine.currentStatus);
  }

  @action close() {
    this.stopListening?.();
    this.stopListening = null;
    this.pollGeneration++;
    this.poll.stop();
    this.clearOutageGrace();
  }

  @computed get firstPrioritySynced(): boolean {
    return this.hasSynced || this.priorityOneSynced;
  }

  @computed get readyForUI(): boolean {
    return this.localReady && this.hasSynced;
  }

  @computed get needsInitialSync(): boolean {
    return this.localReady && !this.hasSynced;
  }

  @computed get hasStuckUploads(): boolean {
    return !this.connected && this.pendingUploadCount > 0;
  }

  @computed get transportUp(): boolean {
    return this.connected || this.connecting;
  }

  /** The line has failed, and its next try is still to come. */
  get isPausing(): boolean {
    return !this.transportUp && this.downloadError !== null;
  }

  @computed get showOfflineBadge(): boolean {
    return !this.transportUp || this.downloadError !== null;
  }

  @computed get statusLabel(): string | null {
    if (this.connecting) return t`Connecting…`;
    const count = this.pendingUploadCount;
    if (this.hasStuckUploads) {
      return plural(count, { one: "# pending change", other: "# pending changes" });
    }
    return !this.connected && this.hasSynced ? t`Offline` : null;
  }

  /** For whoever waits: the next try would come by itself, though perhaps in half a minute. */
  @action retryConnection() {
    this.clearOutageGrace();
    const { auth, db } = this.runtime;
    auth.retryNow();
    const attempt = db.hasEngine && this.transportUp ? db.reconnect() : db.connect();
    // The status tells how it went.
    attempt.catch(() => {});
  }

  async fetchPendingChanges(): Promise<void> {
    const { db } = this.runtime;
    if (!db.hasEngine) return;
    const changes = await db
      .getAll("SELECT data FROM upload_queue ORDER BY id LIMIT ?", [pendingChangesLimit])
      .then((rows) => rows.map((row) => parsePendingChange(String(row.data))))
      .catch(() => []);
    runInAction(() => {
      this.pendingChanges = changes;
    });
  }

  /** Also lets go of the engine: another window may keep it busy, and it is not the next identity's. */
  @action prepareForSessionTransition() {
    this.close();
    this.connected = false;
    this.connecting = false;
    this.serviceBuild = undefined;
    this.hasSynced = false;
    this.priorityOneSynced = false;
    this.uploading = false;
    this.downloading = false;
    this.localReady = false;
    this.pendingUploadCount = 0;
    this.downloadError = null;
    this.pendingChanges = [];
  }

  private takeStatus(status: SyncEngineStatus) {
    if (this.connected && !status.connected) this.lostAt = Date.now();
    if (status.connected && !this.connected) this.runtime.mux.retryNow(this.lostAt);
    this.connected = status.connected;
    this.connecting = status.connecting;
    this.serviceBuild = status.serviceBuild;
    this.hasSynced = status.hasSynced;
    this.priorityOneSynced = status.priorityOneSynced;
    this.uploading = status.dataFlowStatus.uploading;
    this.downloading = status.dataFlowStatus.downloading;

    if (this.transportUp) this.clearOutageGrace();
    else if (!this.connectionOutageConfirmed) {
      this.outageGrace.start(outageGraceMs, () => {
        this.connectionOutageConfirmed = true;
      });
    }
    void this.countPendingUploads();
  }

  private clearOutageGrace() {
    this.outageGrace.stop();
    this.connectionOutageConfirmed = false;
  }

  private async countPendingUploads(): Promise<void> {
    const generation = ++this.pollGeneration;
    this.poll.stop();
    const [row] = await this.runtime.db
      .getAll("SELECT count(*) AS count FROM upload_queue")
      .catch(() => []);
    if (generation !== this.pollGeneration) return;
    runInAction(() => {
      if (row) this.pendingUploadCount = Number(row.count);
    });
    const delay = this.transportUp ? pollMs.transportUp : pollMs.transportDown;
    this.poll.start(delay, () => void this.countPendingUploads());
  }
}

function parsePendingChange(data: string): PendingChange {
  const { type, table, op, id } = JSON.parse(data);
  return { table: type ?? table ?? "?", op: op ?? "PATCH", id: id ?? "?" };
}
