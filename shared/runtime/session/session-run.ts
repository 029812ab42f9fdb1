import { toError } from "../../to-error.ts";
import { type ActiveSession, actorIdOf } from "../../types/active-session.ts";
import type { AppRuntime } from "../app-runtime.ts";
import { readJsonResponse } from "../ground/api/responses.ts";
import type { Disposer } from "../ground/stores/disposers.ts";
import { type AuthTokenResult, transientError } from "./auth/auth-token.ts";
import { bootStopwatch } from "./session-reports.ts";

/** Sync connects only after this answer, so it must end on a line that has gone silent. */
const generationTimeoutMs = 10_000;

/**
 * One stay of an identity in a page: opens its database and connects it to the service.
 *
 * The runtime's stores serve whoever is active. So after each wait a run looks whether it has been
 * stopped, and then touches nothing: it would be the next identity's.
 */
export class SessionRun {
  isStopped = false;
  /** The service has said that the session token of this run is no good. */
  isRejected = false;

  private opened: Promise<unknown> = Promise.resolve();
  private generation: Promise<string | undefined | Error> | null = null;
  private stopWaitingForToken: Disposer | null = null;
  private stopFollowingFile: Disposer | null = null;

  /** @param onLateFailure hears of a start that had to wait for its token and failed then, and of a broken file. */
  constructor(
    private readonly runtime: AppRuntime,
    private readonly identity: ActiveSession,
    private readonly onLateFailure: (error: unknown) => void,
  ) {}

  /** Without a token the database stays open, and is connected as soon as one arrives. */
  async start(): Promise<AuthTokenResult> {
    const { analytics, auth, db, sync, syncStatus } = this.runtime;
    const sinceStart = bootStopwatch(analytics);
    const opening = db.openLocal();
    this.opened = opening.catch(() => {});
    // The service can answer while the database opens.
    const token = auth.initTokenResult();
    void token.then(({ ok }) => {
      if (ok && !this.isStopped) void this.fetchGeneration();
    });
    await opening;
    if (this.isStopped) return transientError;
    sinceStart("db.openLocal");

    const sinceOpen = bootStopwatch(analytics);
    void sync.reconcilePersistedSubscriptions();
    syncStatus.init();
    sinceOpen("syncStatus.init");
    this.followFile();

    const sinceStatus = bootStopwatch(analytics);
    const result = await token;
    if (this.isStopped) return transientError;
    sinceStatus("auth.initTokenResult", {
      ok: result.ok,
      reason: result.ok ? null : result.reason,
    });

    const connect = () => this.connect().then(() => sinceStart("startSessionCore.total"));
    if (result.ok || auth.getAuthToken()) await connect();
    else if (result.reason === "unauthenticated") this.isRejected = true;
    else this.stopWaitingForToken = auth.onNextToken(() => connect().catch(this.onLateFailure));
    return result;
  }

  /** Resolves when the database is no longer opening, which may take minutes; before that it can't be wiped in good order. */
  async stop(): Promise<void> {
    this.isStopped = true;
    this.stopWaitingForToken?.();
    this.stopFollowingFile?.();
    await this.opened;
  }

  /** Else the page would show less and less, and nobody would know why. */
  private followFile() {
    const { db } = this.runtime;
    if (!db.hasEngine) return;
    this.stopFollowingFile = db.engine.registerListener({
      fileBroken: (error) => {
        this.stopFollowingFile?.();
        this.onLateFailure(error);
      },
    });
  }

  private async connect(): Promise<void> {
    const { analytics, db, debug, sync } = this.runtime;
    const sinceToken = bootStopwatch(analytics);
    const generation = await this.checkSyncGeneration();
    if (this.isStopped) return;
    sinceToken("syncGeneration");

    const sinceGeneration = bootStopwatch(analytics);
    await db.connect();
    if (this.isStopped) return;
    await sync.resubscribeActive();
    if (generation === "applied") debug.recordTransition("sync-generation-resubscribed", {});
    sinceGeneration("db.connect");
  }

  /** What was subscribed to at a service that has since been set up anew means nothing there. */
  private async checkSyncGeneration(): Promise<"unavailable" | "unchanged" | "applied"> {
    const { db, debug, env, baseStorage: storage } = this.runtime;
    // Each identity has a database of its own, in which lie the subscriptions of all its windows.
    const owner = actorIdOf(this.identity);
    const key = `tovane:${env}:last_applied_sync_generation:${owner}`;
    const generation = await this.fetchGeneration();
    const applied = storage.get(key);
    if (generation instanceof Error) {
      debug.recordTransition("sync-generation-unavailable", {
        reason: generation.message,
        applied,
      });
      return "unavailable";
    }
    if (this.isStopped || !generation || generation === applied) return "unchanged";
    await db.clearPersistedExplicitSubscriptions();
    storage.set(key, generation);
    debug.recordTransition("sync-generation-applied", { from: applied, to: generation });
    return "applied";
  }

  private fetchGeneration(): Promise<string | undefined | Error> {
    const { rpc } = this.runtime.api;
    this.generation ??= readJsonResponse<{ generation?: string }>(
      rpc.get("/sync/generation", {}, { signal: AbortSignal.timeout(generationTimeoutMs) }),
    )
      .then(({ generation }) => generation)
      .catch(toError);
    return this.generation;
  }
}
