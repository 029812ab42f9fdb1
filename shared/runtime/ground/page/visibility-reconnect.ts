import type { AppRuntime } from "../../app-runtime.ts";
import type { Disposer } from "../stores/disposers.ts";

/**
 * Frees memory and brings sync back when the page becomes visible again: a page in the background
 * may have lost its connection, and the token that it needs for a new one. Whoever comes to a window
 * that was in view all the time waits for no pause either.
 */
export class VisibilityReconnect {
  private isRunning = false;
  /** Ends the wait of a connection for the next token. */
  private stopWaiting: Disposer | null = null;

  constructor(private readonly runtime: AppRuntime) {}

  close() {
    this.stopWaiting?.();
    this.stopWaiting = null;
  }

  onVisible() {
    const { drive, thread, syncStatus, session } = this.runtime;
    drive.cache.eviction.evictAll().catch(ignore);
    thread.localMessageCacheEvictor.evictAll().catch(ignore);

    if (syncStatus.connected || !session.user || this.isRunning) return;
    this.close();
    this.isRunning = true;
    // A failure is left to the next time that the page becomes visible.
    this.reconnect()
      .catch(ignore)
      .finally(() => {
        this.isRunning = false;
      });
  }

  onFocused() {
    const { session, syncStatus } = this.runtime;
    if (session.user && syncStatus.isPausing && !this.isRunning) syncStatus.retryConnection();
  }

  private async reconnect(): Promise<void> {
    const { auth, session } = this.runtime;
    auth.retryNow();
    const result = await auth.initTokenResult();
    if (result.ok || auth.getAuthToken()) return this.connect();
    if (result.reason === "unauthenticated") return session.signOutInvalidSession();

    this.stopWaiting = auth.onNextToken(() => this.connect().catch(ignore));
  }

  private connect(): Promise<void> {
    const { db, syncStatus } = this.runtime;
    return syncStatus.connected || syncStatus.connecting ? db.reconnect() : db.connect();
  }
}

function ignore() {}
