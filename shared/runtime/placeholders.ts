/*
 * Gives the rest of the runtime fixed or empty answers under the member names it reads, so that
 * callers need no special case for a store that is absent. Most methods do nothing or return a
 * constant. The API, sync status, locale and actions classes do pass calls on, to the runtime's
 * fetch, its database, the translations and a real `ShortcutStore`.
 */
import { i18n } from "../locale/i18n.ts";
import type { ThemeMode } from "../theme/theme-mode.ts";
import type { AppRuntime } from "./app-runtime.ts";
import type { Disposer } from "./disposers.ts";
import { EmptyModule } from "./runtime-module.ts";
import { ShortcutStore } from "./shortcuts/shortcut-store.ts";

// Stores that are still to come, as far as others read them: the state of a signed-out page. Each
// goes when its store takes its place in `runtime-stores.ts`.

export type AuthTokenResult =
  | { ok: true; token: string }
  | { ok: false; reason: "unauthenticated" | "transient-error" | "offline" };

export class AuthPlaceholder {
  getAuthToken(): string | null {
    return null;
  }

  getAuthHeaders(): Record<string, string> {
    return {};
  }

  /**
   * Answers with "unauthenticated" and not with one of the passing reasons, so a caller can tell
   * that there is no session from a failed attempt.
   */
  async initTokenResult(): Promise<AuthTokenResult> {
    return { ok: false, reason: "unauthenticated" };
  }

  async refreshToken(): Promise<string | null> {
    return null;
  }

  /**
   * The listener is never called, as the token never changes; the disposer exists so that callers
   * can clean up as usual.
   */
  subscribe(_listener: () => void): Disposer {
    return () => {};
  }
}

export class ApiPlaceholder extends EmptyModule {
  constructor(
    readonly baseUrl: string,
    private readonly runtime: AppRuntime,
  ) {
    super();
  }

  fetch(path: string, init?: RequestInit): Promise<Response> {
    const headers = this.runtime.apiRequestHeaders();
    // The path is joined as it is, without adding a slash. `headers` comes after the spread, so it
    // replaces headers given in `init` and does not merge with them.
    return this.runtime.fetch(this.baseUrl + path, { ...init, headers });
  }
}

export type ActiveSession =
  { type: "user"; userId: string; email: string } | { type: "computer"; computerId: string };

export class SessionPlaceholder extends EmptyModule {
  /**
   * The declared types are wider than the values, so that readers have to handle a signed-in user
   * as well.
   */
  readonly activeSession: ActiveSession | null = null;
  readonly isLoading: boolean = false;
  readonly user: { id: string } | null = null;
  readonly isLoggedInAsUser: boolean = false;
  readonly canAccessApp: boolean = false;
  /** Why the start of a user's session failed. */
  get startupError(): Error | null {
    return null;
  }

  async signOutInvalidSession(): Promise<void> {}
}

export class SyncStatusPlaceholder extends EmptyModule {
  constructor(private readonly runtime: AppRuntime) {
    super();
  }

  /**
   * Read from the database's status on each call, so no copy here can fall behind.
   */
  get connected(): boolean {
    return this.runtime.db.syncStatus.connected;
  }

  get connecting(): boolean {
    return this.runtime.db.syncStatus.connecting;
  }
}

export class ComputerPlaceholder extends EmptyModule {
  readonly deviceComputerId: string | null = null;
}

export class UserPreferencesPlaceholder extends EmptyModule {
  /**
   * True although there is no row: whoever waits for the preferences goes on and finds nothing
   * chosen.
   */
  readonly loaded: boolean = true;
  readonly row: { theme_mode: string | null } | null = null;

  setThemeMode(_mode: ThemeMode) {}
}

export class LocalePlaceholder extends EmptyModule {
  get currentLocale(): string {
    return i18n.locale;
  }
}

export class WindowsPlaceholder extends EmptyModule {
  readonly appWindowTitle: string | null = null;
}

export class UrlIntakePlaceholder extends EmptyModule {
  captureLaunchUrl(_url: string) {}
}

/**
 * Resolves at once and removes nothing, so code that awaits an eviction simply goes on.
 */
class Evictor {
  async evictAll(): Promise<void> {}
}

export class DrivePlaceholder extends EmptyModule {
  readonly cache = { eviction: new Evictor() };
}

export class ThreadPlaceholder extends EmptyModule {
  readonly localMessageCacheEvictor = new Evictor();
}

interface TabReference {
  id: string;
}

export class ActionsPlaceholder extends EmptyModule {
  readonly shortcuts: ShortcutStore;

  constructor(runtime: AppRuntime) {
    super();
    this.shortcuts = new ShortcutStore({
      // Looks up `runtime.panes` when the shortcut is used and not in this constructor, so the
      // panes may be created later than this store.
      focusBrowserTab: (browserTabId) => runtime.panes.focusBrowserTab(browserTabId),
    });
  }

  override init() {
    // The shortcut store is real, unlike its surroundings, and depends on this class to be started
    // and closed.
    this.shortcuts.init();
  }

  override close() {
    this.shortcuts.close();
  }
}

export class PanesPlaceholder extends EmptyModule {
  readonly chat: { tab: TabReference | null; focused: boolean } = { tab: null, focused: false };
  readonly activePane: { activeTab: TabReference | null } = { activeTab: null };

  focusBrowserTab(_browserTabId: string) {}
}
