import type { Disposer } from "../../ground/stores/disposers.ts";
import { Listeners } from "../../ground/stores/listeners.ts";
import {
  type AuthTokenResult,
  expiryOf,
  type TokenFetcher,
  transientError,
  unauthenticated,
} from "./auth-token.ts";

export interface NetworkHooks {
  isOffline?(): boolean;
  addOnlineListener?(listener: () => void): Disposer;
}

const refreshPeriodMs = 780_000;
/** A token must still be good when the request arrives. */
const expiryMarginMs = 30_000;
/** A lost service is looked for so often. */
const absencePauseMs = 1_000;
/** After the last they start over. */
const retryDelaysMs = [5_000, 10_000, 20_000, 40_000, 60_000];

/**
 * Holds the short-lived API token: fetches it once for all who ask, renews it ahead of time and
 * backs off after failures.
 *
 * Whoever asked before the token was cleared gets none, not even one that is held by then: that one
 * belongs to the next identity.
 */
export class AuthManager {
  private fetcher: TokenFetcher | null = null;
  private network: NetworkHooks = {};
  private held: { token: string; expiresAt: number } | null = null;
  private inFlight: Promise<AuthTokenResult> | null = null;
  private refreshTimer: ReturnType<typeof setTimeout> | undefined;
  /** Set while the next attempt waits for its time, or for the network. */
  private cancelRetry: Disposer | null = null;
  private failures = 0;
  /** The newest answer, from the loss of a connection until the service is found again. */
  private isServiceBack: Promise<boolean> | null = null;
  private askService = async () => true;
  /** Raised by each clear. */
  private generation = 0;
  private readonly listeners = new Listeners();
  private readonly refusalListeners = new Listeners();

  /** The held token stays. */
  configureTokenFetcher(fetcher: TokenFetcher) {
    this.fetcher = fetcher;
  }

  /** For another identity: the held token goes. */
  configureCustomTokenSource(fetcher: TokenFetcher) {
    this.fetcher = fetcher;
    this.clearToken();
  }

  configureNetwork(hooks: NetworkHooks) {
    this.network = hooks;
  }

  /**
   * A connection was lost, and by now somebody else may listen in the service's place. Until `isBack` says that it is
   * the service, nobody gets a token. Answers true once that is back, and false if it was not away, or is awaited already.
   */
  async awaitService(isBack: () => Promise<boolean>): Promise<boolean> {
    if (this.isServiceBack) return false;
    this.askService = isBack;
    let wasAway = false;
    while (!(await this.findService())) {
      wasAway = true;
      await new Promise((resolve) => setTimeout(resolve, absencePauseMs));
    }
    if (!wasAway) return false;
    this.listeners.send();
    this.retryNow();
    return true;
  }

  /** A request fails then as without a network: that it gets no token says nothing of the session. */
  get isAwaitingService(): boolean {
    return this.isServiceBack !== null;
  }

  /** Null also when the held token is about to end. */
  getAuthToken(): string | null {
    const held = this.isServiceBack ? null : this.held;
    return held && Date.now() + expiryMarginMs < held.expiresAt ? held.token : null;
  }

  getAuthHeaders(): Record<string, string> {
    const token = this.getAuthToken();
    return token ? { Authorization: `Bearer ${token}` } : {};
  }

  /** The listener runs at each change of the held token. */
  subscribe(listener: () => void): Disposer {
    return this.listeners.add(listener);
  }

  /** The listener runs once, when the next token arrives. */
  onNextToken(listener: () => void): Disposer {
    const stop = this.subscribe(() => {
      if (!this.getAuthToken()) return;
      stop();
      listener();
    });
    return stop;
  }

  /** The listener runs whenever the source refuses a token; none is held then. */
  onRefused(listener: () => void): Disposer {
    return this.refusalListeners.add(listener);
  }

  /** The held token, else a new one; while a retry is due later, nothing is asked. */
  async initTokenResult(): Promise<AuthTokenResult> {
    if (this.isServiceBack) {
      const { generation } = this;
      // Who needs a token does not wait for the next look.
      const isBack = (await this.isServiceBack) || (await this.findService());
      if (!isBack || generation !== this.generation) return transientError;
    }
    const token = this.getAuthToken();
    if (token) return { ok: true, token };
    if (!this.inFlight && this.cancelRetry) return transientError;
    this.inFlight ??= this.fetchForAll();
    return this.inFlight;
  }

  async initToken(): Promise<void> {
    await this.initTokenResult();
  }

  async requireAuth(): Promise<AuthTokenResult> {
    const result = await this.initTokenResult();
    if (result.ok || result.reason === "unauthenticated") return result;
    return { ok: false, reason: "offline" };
  }

  /** Asks now, whatever is held or waited for. Only a refusal takes the held token away. */
  async refreshToken(): Promise<string | null> {
    const { generation } = this;
    const result = await this.attempt();
    if (generation !== this.generation) return null;
    if (!result.ok) {
      if (result.reason === "unauthenticated") this.noteRefusal();
      return null;
    }
    if (result.token !== this.held?.token) this.hold(result.token);
    return result.token;
  }

  /** The service has refused this token. The next one shows whether the session is at fault. */
  replaceToken(refused: string) {
    if (refused !== this.held?.token) return;
    this.dropToken();
    void this.initToken();
  }

  /** Ends the wait after a failure, and asks again unless a token is held. */
  retryNow() {
    this.endBackoff();
    void this.initToken();
  }

  clearToken() {
    this.generation++;
    this.held = null;
    this.inFlight = null;
    this.endBackoff();
    clearTimeout(this.refreshTimer);
    this.listeners.send();
  }

  private async findService(): Promise<boolean> {
    const answer = this.askService();
    this.isServiceBack = answer;
    const isBack = await answer;
    if (isBack && this.isServiceBack === answer) this.isServiceBack = null;
    return isBack;
  }

  private async fetchForAll(): Promise<AuthTokenResult> {
    const { generation } = this;
    const result = await this.attempt();
    if (generation !== this.generation) return transientError;
    this.inFlight = null;
    if (result.ok) this.hold(result.token);
    else if (result.reason === "unauthenticated") this.noteRefusal();
    else this.scheduleRetry();
    return result;
  }

  private noteRefusal() {
    if (this.held) this.dropToken();
    this.refusalListeners.send();
  }

  private dropToken() {
    this.held = null;
    clearTimeout(this.refreshTimer);
    this.listeners.send();
  }

  private async attempt(): Promise<AuthTokenResult> {
    if (!this.fetcher) return unauthenticated;
    if (this.network.isOffline?.() || (await this.isServiceBack) === false) return transientError;
    try {
      return await this.fetcher();
    } catch {
      return transientError;
    }
  }

  private hold(token: string) {
    this.held = { token, expiresAt: expiryOf(token) };
    this.endBackoff();
    this.scheduleRefresh();
    this.listeners.send();
  }

  private scheduleRefresh() {
    clearTimeout(this.refreshTimer);
    const { generation } = this;
    this.refreshTimer = setTimeout(async () => {
      const result = await this.attempt();
      if (generation !== this.generation) return;
      if (result.ok) this.hold(result.token);
      else if (result.reason === "unauthenticated") this.noteRefusal();
      else this.scheduleRefresh();
    }, refreshPeriodMs);
  }

  private scheduleRetry() {
    const { isOffline, addOnlineListener } = this.network;
    if (addOnlineListener && isOffline?.()) {
      this.cancelRetry = addOnlineListener(() => this.retryNow());
      return;
    }
    const timer = setTimeout(() => {
      this.cancelRetry = null;
      void this.initToken();
    }, retryDelaysMs[this.failures]);
    this.failures = (this.failures + 1) % retryDelaysMs.length;
    this.cancelRetry = () => clearTimeout(timer);
  }

  private endBackoff() {
    this.failures = 0;
    this.cancelRetry?.();
    this.cancelRetry = null;
  }
}
