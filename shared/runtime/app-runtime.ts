/*
 * Builds the stores of a page from their factories, starts them on `init` and ends them on
 * `close`. Each factory gets the runtime itself, through which a store can reach the others. A
 * start waits for storage, session and database in turn before the remaining stores begin, and it
 * subscribes to page and sync events last. After a failed start the next `init` first closes what
 * was left running, and a closed runtime can be started anew.
 */
import { t } from "@lingui/core/macro";
import { translate } from "../locale/i18n.ts";
import { SHARED_MESSAGES } from "../locale/shared-messages.ts";
import type { AnalyticsClient } from "../types/analytics.ts";
import type { TurnChangesStore } from "./conversation/changes/turn-changes-store.ts";
import { registerHealthToolHandlers } from "./conversation/tool-calls/health/register-health-tools.ts";
import { expectOkResponse } from "./ground/api/responses.ts";
import { StartTimes } from "./ground/page/start-times.ts";
import { VisibilityReconnect } from "./ground/page/visibility-reconnect.ts";
import { silentAnalytics } from "./ground/reporting/analytics-client.ts";
import { type RuntimeLogger, silentLogger } from "./ground/reporting/runtime-logger.ts";
import type { ShortcutStore } from "./ground/shortcuts/shortcut-store.ts";
import type { RuntimeStorage } from "./ground/storage/runtime-storage.ts";
import { Disposers } from "./ground/stores/disposers.ts";
import { type CachedAsset, PlatformHooks } from "./platform-hooks.ts";
import type { RuntimeOptions } from "./runtime-options.ts";
import { type StoreFactories, type StoreName, storeFactories } from "./runtime-stores.ts";
import { closeOrder, initOrder } from "./store-orders.ts";

/** The root of a page: holds every store, and starts and stops them in a fixed order. */
export class AppRuntime extends PlatformHooks {
  readonly auth: RuntimeOptions["auth"];
  readonly storage: RuntimeStorage;
  readonly baseStorage: RuntimeStorage;
  readonly env: string;
  readonly fetch: typeof globalThis.fetch;
  readonly daemonLaunched: boolean;
  readonly analytics: AnalyticsClient;
  readonly logger: RuntimeLogger;
  /** The shell window's id; empty in a browser. */
  readonly windowId: string = "";
  /** The files that the agent has changed. It comes with the first open thread or file. */
  changes!: TurnChangesStore;

  /**
   * Turns true only after a whole start, while `hasStartedStores` does so as soon as the database
   * is ready. `hasFailed` makes the next start close first.
   */
  private isInitialized = false;
  private hasStartedStores = false;
  private hasFailed = false;
  private initInFlight: Promise<void> | null = null;
  /** What runs until the runtime closes. */
  protected readonly disposers = new Disposers();

  constructor(options: RuntimeOptions, platformStores: Partial<StoreFactories> = {}) {
    super();
    this.auth = options.auth;
    this.storage = options.storage;
    this.baseStorage = options.baseStorage ?? options.storage;
    this.env = options.env;
    // Bound because a browser's fetch throws when it is called as a method of another object, as
    // in `this.fetch(url)`.
    this.fetch = options.fetch ?? globalThis.fetch.bind(globalThis);
    this.daemonLaunched = options.daemonLaunched ?? false;
    this.analytics = options.analytics ?? silentAnalytics;
    this.logger = options.logger ?? silentLogger;
    this.auth.setRuntime(this);

    const stores = this as Record<StoreName, unknown>;
    // A platform's factory replaces the shared one of the same name but keeps its place in the
    // order. A factory that reads another store while it runs finds only those made before it.
    for (const [name, make] of Object.entries({ ...storeFactories, ...platformStores })) {
      stores[name as StoreName] = make(this, options);
    }
    registerHealthToolHandlers(this.toolExecutor, this);
  }

  get initialized(): boolean {
    return this.isInitialized;
  }

  get shortcut(): ShortcutStore {
    return this.actions.shortcuts;
  }

  /** Starts the runtime once; callers that come while it starts share the one run. */
  async init(): Promise<void> {
    if (this.isInitialized) return;
    // `startOnce` clears this field when it ends, so a call after a failure begins a new run
    // instead of getting the old rejection.
    this.initInFlight ??= this.startOnce();
    await this.initInFlight;
  }

  /**
   * Answers whether the text was copied, and then says `done`; the user hears of a refusal too. Fails only as the text itself
   * does. One that has to be fetched is given as a promise at the click.
   */
  async copyToClipboard(text: string | Promise<string>, done?: string): Promise<boolean> {
    try {
      await this.utils.writeToClipboard(text);
    } catch {
      // Tells the two failures apart: if the text itself failed, its error is thrown here and no
      // toast appears; if it resolves, the refusal was the browser's.
      await text;
      this.toast.error(t`Nothing was copied, as the browser doesn't allow it now`);
      return false;
    }
    if (done) this.toast.success(done);
    return true;
  }

  adoptChanges(Store: typeof TurnChangesStore) {
    // Only the first class given counts. Before the stores have started, `start` does the init;
    // later it has to happen here.
    if (this.changes) return;
    this.changes = new Store(this);
    if (this.hasStartedStores) this.changes.init();
  }

  close() {
    // Subscriptions go first, so that no event reaches a store that is already closed.
    this.disposers.dispose();
    this.changes?.close();
    for (const name of closeOrder) this[name].close();
    // Not awaited, so `close` returns while the engine may still be resetting.
    void this.db.resetEngine();
    this.isInitialized = false;
    this.hasStartedStores = false;
    this.hasFailed = false;
  }

  apiRequestHeaders(): Record<string, string> {
    return {
      ...this.auth.getAuthHeaders(),
      "Accept-Language": this.locale.currentLocale || "en",
    };
  }

  isApiUrl(url: string): boolean {
    // `canParse` comes first because the constructor throws on relative or broken addresses. Whole
    // origins are compared, so a host that merely begins like the API's doesn't match.
    return URL.canParse(url) && new URL(url).origin === new URL(this.api.baseUrl).origin;
  }

  apiPathFromUrl(url: string): string {
    const { pathname, search } = new URL(url);
    return pathname + search;
  }

  async downloadFileForPreview(
    url: string,
    _cacheKey?: string,
    signal?: AbortSignal,
  ): Promise<CachedAsset> {
    // Addresses of other origins don't go through the API client.
    const response = await (this.isApiUrl(url)
      ? this.api.fetch(this.apiPathFromUrl(url), { signal })
      : this.fetch(url, { signal }));
    await expectOkResponse(response, (status) => `Server error (${status})`);
    const blob = await response.blob();
    if (!URL.createObjectURL) throw new Error(translate(SHARED_MESSAGES.binaryPreviewUnsupported));
    // The object URL keeps the blob in memory until it is revoked or the page goes.
    return { uri: URL.createObjectURL(blob), contentType: response.headers.get("content-type") };
  }

  private async startOnce(): Promise<void> {
    try {
      // A start that failed half-way has left stores running.
      if (this.hasFailed) this.close();
      await this.start();
      this.isInitialized = true;
    } catch (error) {
      this.hasFailed = true;
      throw error;
    } finally {
      this.initInFlight = null;
    }
  }

  protected async start(): Promise<void> {
    const times = new StartTimes(this.analytics);
    await times.awaitStep("storage.whenReady", () => this.storage.whenReady?.());
    await times.awaitStep("session.init", () => this.session.init());
    await times.awaitStep("db.init", () => this.db.init());
    this.hasStartedStores = true;
    // Unlike the three steps above, these are not awaited: what a store does asynchronously may go
    // on after the start has ended.
    for (const name of initOrder) times.step(name, () => this[name].init());
    this.changes?.init();
    times.report();

    const reconnect = new VisibilityReconnect(this);
    this.disposers.add(
      this.db.onSyncError((errors) => this.showSyncErrors(errors)),
      this.onBecameVisible(() => reconnect.onVisible()),
      this.onFocused(() => reconnect.onFocused()),
      () => reconnect.close(),
    );
  }

  private showSyncErrors(errors: { message?: string }[]) {
    // Messages "No access", none and "Too large" become "No access, Too large". A batch without
    // any text shows nothing.
    const text = errors
      .map(({ message }) => message)
      .filter(Boolean)
      .join(", ");
    if (text) this.toast.error(text);
  }
}
