import { t } from "@lingui/core/macro";
import { parseJson } from "../../../json.ts";
import type {
  CrudEntry,
  CrudTransaction,
  SyncConnector,
  SyncCredentials,
  SyncDatabase,
  SyncEngineStatus,
} from "../../../sync/engine.ts";
import { idempotencyHeader, type SyncUploadOp } from "../../../sync/upload.ts";
import { toError } from "../../../to-error.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { dedupeCascadeOps } from "./cascades.ts";
import type { SyncError } from "./db-client.ts";
import type { SyncUploadLogEntry } from "./upload-log.ts";

interface UploadOptions {
  endpoint: string;
  onSyncOp?: (entry: SyncUploadLogEntry) => void;
}

const UPLOAD_MAX_ATTEMPTS = 5;

/**
 * Statuses that blame the request itself. After any other failure the service, the line or the login
 * is in trouble, and giving up would lose what the user has written.
 */
const requestFaults = new Set([400, 413, 422]);

/** Brings local writes to the service, one transaction at a time, and lets the engine in there. */
export class UploadConnector implements SyncConnector {
  lastUploadError: { message: string; at: number; ops: string } | null = null;
  private consecutiveFailures = 0;
  /** The first `clientId` of the transaction that these failures belong to. */
  private lastFailedTxId: number | null = null;
  private lastOpsDesc = "";
  /** The key of the last transaction whose upload was given up with its line. */
  private givenUpKey: string | null = null;

  constructor(
    private readonly runtime: AppRuntime,
    private readonly options: UploadOptions,
    private readonly emitSyncErrors: (errors: SyncError[]) => void,
  ) {}

  async fetchCredentials(): Promise<SyncCredentials> {
    const token = await this.fetchToken();
    if (!token) {
      const { hasNetwork } = this.runtime.api;
      const reason = hasNetwork ? "No auth token; not authenticated" : "Offline; retrying";
      throw new Error(`[sync-engine] ${reason}`);
    }
    const { endpoint } = this.options;
    if (!endpoint) throw new Error("[sync-engine] SYNC_SERVICE_URL is not configured");
    return { endpoint, token };
  }

  async uploadData(database: SyncDatabase): Promise<void> {
    try {
      const transaction = await database.getNextCrudTransaction();
      if (transaction) await this.uploadByNewestLine(transaction, database);
    } catch (error) {
      const { message } = toError(error);
      this.lastUploadError = { message, at: Date.now(), ops: this.lastOpsDesc };
      throw error;
    }
  }

  /**
   * What was sent before the network has changed may wait for its answer for a quarter of an hour. So it is given up once
   * sync has a line again, and the engine has it sent anew. That happens to each transaction only once, since a large one may
   * take longer than a bad line ever holds.
   */
  private async uploadByNewestLine(transaction: CrudTransaction, database: SyncDatabase) {
    const { idempotencyKey } = transaction;
    const line = new AbortController();
    let isOld = false;
    const follow = ({ connected, dataFlowStatus }: SyncEngineStatus) => {
      isOld ||= dataFlowStatus.downloadError !== null;
      if (!isOld || !connected || this.givenUpKey === idempotencyKey) return;
      this.givenUpKey = idempotencyKey;
      line.abort(new Error("[sync] The line has changed; retrying"));
    };
    follow(database.currentStatus);
    const stopFollowing = database.registerListener({ statusChanged: follow });
    const givenUp = new Promise<never>((_, reject) => {
      line.signal.addEventListener("abort", () => reject(line.signal.reason));
    });
    try {
      await Promise.race([this.upload(transaction, database, line.signal), givenUp]);
    } finally {
      stopFollowing();
    }
  }

  /**
   * Always a fresh one, so that a long sleep of the device costs no refused request, and a session that has ended
   * meanwhile is left.
   */
  private async fetchToken(): Promise<string | null> {
    const { auth } = this.runtime;
    if (auth.isAwaitingService || auth.getAuthToken()) return auth.refreshToken();
    const result = await auth.initTokenResult();
    if (result.ok) return result.token;
    if (result.reason !== "transient-error") return null;
    throw new Error("[sync-engine] Auth token fetch failed; retrying");
  }

  private async upload(
    transaction: CrudTransaction,
    database: SyncDatabase,
    signal: AbortSignal,
  ): Promise<void> {
    const firstId = transaction.crud[0]?.clientId ?? null;
    if (firstId !== this.lastFailedTxId) {
      this.consecutiveFailures = 0;
      this.lastFailedTxId = firstId;
    }
    const token = await this.fetchToken();
    signal.throwIfAborted();
    if (!token) throw new Error("[sync] No auth token; retrying");

    stampUpdatedAt(transaction.crud);
    const isDriveItem = ({ table }: CrudEntry) => table === "drive_items";
    const driveOps = transaction.crud.filter(isDriveItem);
    const outermost = await dedupeCascadeOps(driveOps, (...query) => database.getAll(...query));
    const ops = [...outermost, ...transaction.crud.filter((op) => !isDriveItem(op))].map(
      toUploadOp,
    );
    this.lastOpsDesc = ops
      .map(({ op, table, id }) => `${op} ${table} ${id.slice(0, 8)}`)
      .join(", ");

    const answer = await this.send(transaction, ops, token, signal);
    if (answer.failure) return this.handleFailure(transaction, answer.status, answer.failure);
    const { ok, errors } = (answer.body ?? {}) as { ok?: unknown; errors?: unknown };
    if (ok === false && Array.isArray(errors) && errors.length > 0) this.emitSyncErrors(errors);
    await this.finish(transaction);
  }

  private async send(
    transaction: CrudTransaction,
    ops: SyncUploadOp[],
    token: string,
    signal: AbortSignal,
  ) {
    const log = (status: number, body: unknown) =>
      this.options.onSyncOp?.({ time: Date.now(), ops: this.lastOpsDesc, status, body });
    try {
      const response = await this.runtime.fetch(`${this.runtime.api.baseUrl}/sync`, {
        method: "POST",
        headers: {
          ...this.runtime.apiRequestHeaders(),
          Authorization: `Bearer ${token}`,
          "Content-Type": "application/json",
          [idempotencyHeader]: transaction.idempotencyKey,
        },
        body: JSON.stringify({ ops }),
        signal,
      });
      const text = await response.text();
      const body = parseJson(text) ?? null;
      log(response.status, body);
      return { status: response.status, body, failure: describeFailure(response, text, body) };
    } catch (error) {
      const { message } = toError(error);
      log(0, { error: message });
      return { status: 0, body: null, failure: `[sync] Upload request failed: ${message}` };
    }
  }

  private async handleFailure(
    transaction: CrudTransaction,
    status: number,
    failure: string,
  ): Promise<void> {
    if (status === 401) throw new Error(`${failure}; retrying after token refresh`);
    if (!requestFaults.has(status)) throw new Error(`${failure}; retrying`);

    this.consecutiveFailures++;
    const attempts = this.consecutiveFailures;
    if (attempts < UPLOAD_MAX_ATTEMPTS) {
      throw new Error(`${failure}; retrying (attempt ${attempts}/${UPLOAD_MAX_ATTEMPTS})`);
    }
    console.error(`[sync] Transaction failed ${attempts} times, discarding: ${this.lastOpsDesc}`);
    await this.finish(transaction);
    this.emitSyncErrors([
      { message: t`A change could not be saved: the service does not accept it` },
    ]);
  }

  private async finish(transaction: CrudTransaction): Promise<void> {
    await transaction.complete();
    this.consecutiveFailures = 0;
    this.lastFailedTxId = null;
  }
}

/** Null when the service has carried the request out. */
function describeFailure({ ok, status }: Response, text: string, body: unknown): string | null {
  if (!ok) return `[sync] Server returned ${status}`;
  // A hotel's login page also answers 200; what it has swallowed must be sent again.
  if (text && body === null) return "[sync] Upload answered by something else than the service";
  return null;
}

function stampUpdatedAt(ops: CrudEntry[]) {
  const now = Date.now();
  for (const { op, opData } of ops) {
    if (op !== "DELETE" && opData && !opData.updated_at) opData.updated_at = now;
  }
}

function toUploadOp({ table, op, id, opData, previous, parentId }: CrudEntry): SyncUploadOp {
  return { table, op, id, data: opData, previous, parentId };
}
