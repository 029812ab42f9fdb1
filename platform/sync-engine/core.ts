import type { Stop, SyncEngineStatus } from "#shared/sync/engine.ts";
import { uploadedRowsStream } from "#shared/sync/protocol.ts";
import { quoted } from "#shared/sync/schema/table.ts";
import { syncStreams } from "#shared/sync/streams.ts";
import { ConnectedWindows } from "./connected-windows.ts";
import { Connection } from "./connection.ts";
import { Downloads } from "./downloads.ts";
import { LiveQueries } from "./live-queries.ts";
import { LocalFile } from "./local-file.ts";
import { ServiceRows } from "./service-rows.ts";
import type { EngineSession, EngineWindow } from "./session.ts";
import type { Sqlite } from "./sqlite.ts";
import { Streams } from "./streams.ts";
import type { Surroundings } from "./surroundings.ts";
import { prepareTables, type Schema } from "./tables.ts";
import { UploadQueue } from "./upload-queue.ts";
import { Uploads } from "./uploads.ts";
import { WindowSession } from "./window-session.ts";

export interface SyncCoreOptions {
  sqlite: Sqlite;
  schema: Schema;
  surroundings: Surroundings;
  /** Called once the core has closed the file, to delete it. */
  deleteFile(): Promise<void>;
}

const autoStreams = [
  ...syncStreams.filter(({ autoSubscribe }) => autoSubscribe),
  { name: uploadedRowsStream, priority: 1 },
];

/**
 * The one engine of a database file: it owns the file and the connection to the service and serves all
 * windows. Whoever hosts it opens a session for each window and closes that of a window that has gone.
 */
export class SyncCore {
  /** Windows that outlived the last core have asked for their results by then. */
  private static readonly resultsMs = 60_000;

  readonly file: LocalFile;
  readonly queue: UploadQueue;
  readonly streams: Streams;
  readonly liveQueries: LiveQueries;
  readonly connection: Connection;
  readonly uploads: Uploads;
  readonly downloads: Downloads;
  readonly windows = new ConnectedWindows();
  private readonly sessions = new Set<WindowSession>();
  private readonly databaseId: string;
  private readonly stopForgetting: Stop;

  constructor(private readonly options: SyncCoreOptions) {
    const { sqlite, schema, surroundings } = options;
    prepareTables(sqlite, schema);
    this.databaseId = sqlite.run("SELECT database_id FROM sync_state").rows[0]
      ?.database_id as string;
    this.file = new LocalFile(sqlite, schema, {
      committed: (tables) => this.noteCommit(tables),
      rolledBack: () => this.streams.load(),
      applyingFailed: (error) => this.connection.refuseRows(error),
    });
    this.queue = new UploadQueue(this.file, this.databaseId);
    this.streams = new Streams(this.file, autoStreams, () => surroundings.now());
    this.downloads = new Downloads(
      surroundings,
      this.file,
      this.streams,
      new ServiceRows(this.file, schema),
      (message) => this.connection.send(message),
      () => this.publishStatus(),
    );
    this.liveQueries = new LiveQueries(this.file, surroundings);
    this.connection = new Connection(surroundings, {
      fetchCredentials: async () => {
        const answer = this.windows.ask((window) => window.fetchCredentials());
        if (!answer) throw new Error("No window is connected");
        return answer;
      },
      greet: (send) =>
        this.file.whenFree(() => {
          const { databaseId, queue, downloads } = this;
          send({ databaseId, completed: queue.completed, streams: downloads.begin() });
        }),
      received: (message, isCurrent) => this.downloads.receive(message, isCurrent),
      changed: () => this.publishStatus(),
      connected: () => this.uploads.startAnew(),
    });
    this.uploads = new Uploads(
      surroundings,
      this.file,
      this.queue,
      () => this.windows.ask((window) => window.uploadData()),
      () => this.publishStatus(),
    );
    this.file.write(() => this.streams.start());
    this.stopForgetting = surroundings.after(SyncCore.resultsMs, () => this.forgetOldResults());
  }

  /** `windowId` is the window's own for as long as it lives, also when another core takes over. */
  openSession(windowId: string, window: EngineWindow): EngineSession {
    const session = new WindowSession(windowId, window, this);
    this.sessions.add(session);
    session.publishStatus();
    return session;
  }

  /** The network is back: whatever waits to try again does so now. */
  online() {
    this.connection.restart();
    this.uploads.startAnew();
  }

  /** Closes the file; the host ends. */
  close() {
    this.stopForgetting();
    this.downloads.stop();
    this.connection.disconnect();
    this.uploads.stop();
    this.file.close();
  }

  async clear(by: WindowSession) {
    this.close();
    for (const session of this.sessions) if (session !== by) session.window.databaseCleared();
    await this.options.deleteFile();
  }

  /**
   * The browser has removed the open file. The windows are done with it: to go on with an empty one, they
   * would close their tabs.
   */
  loseFile(reason: Error) {
    for (const { window } of this.sessions) window.databaseCleared(reason);
  }

  /** All in one transaction, so that no change and no kept word can get lost in between. */
  async clearAllBut(kept: readonly string[]): Promise<boolean> {
    const isCleared = await this.file.write(() => {
      if (!this.queue.isEmpty) return false;
      // While this is set, no change gets into the queue: the service must not take the rows for deleted.
      this.file.run("UPDATE sync_state SET applying = 1, has_synced = 0, priority_one_synced = 0");
      const emptied = Object.keys(this.options.schema).filter((table) => !kept.includes(table));
      for (const table of [...emptied, "sync_selected", "sync_unconfirmed", "sync_streams"]) {
        this.file.run(`DELETE FROM ${quoted(table)}`);
      }
      this.file.run("UPDATE sync_state SET applying = 0");
      this.streams.start();
      return true;
    });
    if (isCleared) {
      // Nor must a window, which would close its tabs.
      this.liveQueries.stop();
      this.connection.disconnect();
    }
    return isCleared;
  }

  endSession(session: WindowSession) {
    this.sessions.delete(session);
  }

  connect(window: EngineWindow) {
    this.windows.add(window);
    this.connection.connect();
    this.publishStatus();
    this.uploads.startAnew();
  }

  disconnectUnused() {
    if (this.windows.size > 0) return;
    this.connection.disconnect();
    this.uploads.stop();
  }

  complete(clientId: number) {
    this.queue.complete(clientId);
    this.connection.send({ type: "completed", clientId });
  }

  statusFor({ id, window }: WindowSession): SyncEngineStatus {
    const { connection, streams, uploads, downloads } = this;
    const isSyncing = this.windows.has(window);
    const connected = isSyncing && connection.isConnected;
    const listed = [...streams].filter(({ name }) => name !== uploadedRowsStream);
    return {
      connected,
      connecting: isSyncing && connection.isConnecting,
      serviceBuild: isSyncing ? connection.serviceBuild : undefined,
      hasSynced: streams.hasSynced,
      priorityOneSynced: streams.priorityOneSynced,
      dataFlowStatus: {
        uploading: uploads.isUploading,
        downloading: connected && downloads.isRunning,
        downloadError: isSyncing ? connection.lastError : null,
      },
      syncStreams: listed.map((stream) => ({
        subscription: {
          name: stream.name,
          parameters: stream.params,
          active: connected && downloads.isActive(stream),
          hasExplicitSubscription: stream.isExplicit,
          hasSynced: stream.hasSynced,
          heldElsewhere: [...stream.holds].some(({ windowId }) => windowId !== id),
        },
        progress: null,
        core: { priority: stream.priority },
      })),
    };
  }

  private noteCommit(tables: ReadonlySet<string>) {
    this.liveQueries.noteChanges(tables);
    if (tables.has("upload_queue")) this.uploads.start();
    if (!tables.has("sync_streams")) return;
    this.connection.noteKeptRows();
    this.publishStatus();
  }

  private publishStatus() {
    for (const session of this.sessions) session.publishStatus();
  }

  private forgetOldResults() {
    const living = JSON.stringify([...this.sessions].map(({ id }) => id));
    this.file.write(() =>
      this.file.run(
        "DELETE FROM sync_results WHERE window NOT IN (SELECT value FROM json_each(?))",
        [living],
      ),
    );
  }
}
