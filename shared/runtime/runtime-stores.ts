/*
 * Holds the table from which a page's runtime gets its stores, and derives the types of the
 * runtime's store properties from that same table. Each entry pairs a property name with a
 * function that takes the runtime and its options and returns a new module. Some entries make the
 * working store, some a typed place for one, and some an empty module that a platform may replace.
 * Because the types follow the table, a new entry also becomes a property of `RuntimeStores` and a
 * required member of `StoreFactories`, with nothing else to edit here.
 */
import type { AppRuntime } from "./app-runtime.ts";
import { AppsStore } from "./apps/catalog/apps-store.ts";
import { ConnectionsStore } from "./apps/connections/connections-store.ts";
import { CustomizeStore } from "./apps/customize/customize-store.ts";
import type { DatabaseCredentialsStore } from "./apps/databases/database-credentials-store.ts";
import { DatabasesPlace } from "./apps/databases/databases-place.ts";
import type { BookmarksStore } from "./browser/bookmarks/bookmarks-store.ts";
import type { BrowserChallengeStore } from "./browser/challenge/browser-challenge-store.ts";
import { DefaultBrowserStore } from "./browser/default-browser/default-browser-store.ts";
import type { BrowserHistoryStore } from "./browser/history/browser-history-store.ts";
import { VisitedPages } from "./browser/history/visited-pages.ts";
import type { BrowserImportStore } from "./browser/import/browser-import-store.ts";
import type { OmniboxKeywordStore } from "./browser/omnibox/keywords/omnibox-keyword-store.ts";
import { BrowserStore } from "./browser/pages/browser-store.ts";
import type { PasswordFillStore } from "./browser/passwords/password-fill-store.ts";
import { ComputerStore } from "./computers/computer-store.ts";
import { CurrentDeviceStateStore } from "./computers/current-device-state.ts";
import { ComputerSettingsStore } from "./computers/list/computer-settings-store.ts";
import { LiveSessionStore } from "./computers/live-session/live-session-store.ts";
import { TerminalSessionCache } from "./computers/terminal/terminal-session-cache.ts";
import { TerminalStore } from "./computers/terminal/terminal-store.ts";
import { UpdatesStore } from "./computers/updates/updates-store.ts";
import type { SecurityStore } from "./control/ai-safety/security-store.ts";
import type { ApiKeysStore } from "./control/api-keys/api-keys-store.ts";
import { AutomationsStore } from "./control/automations/automations-store.ts";
import { DebugStore } from "./control/dev-tools/debug-store.ts";
import { DevToolsRegistry } from "./control/dev-tools/dev-tools-registry.ts";
import { SettingsStore } from "./control/settings/settings-store.ts";
import { SupportStore } from "./control/support/support-store.ts";
import type { VaultStore } from "./control/vault/vault-store.ts";
import { AgentsStore } from "./conversation/agents/agents-store.ts";
import { HealthBridge } from "./conversation/device-data/health-bridge.ts";
import { LocationStore } from "./conversation/device-data/location-store.ts";
import { AudioStore } from "./conversation/dictation/audio-store.ts";
import { MentionsStore } from "./conversation/mentions/mentions-store.ts";
import { ModelPreferencesStore } from "./conversation/models/model-preferences-store.ts";
import { AgentContextCapture } from "./conversation/thread/context/agent-context-capture.ts";
import { UnreadStore } from "./conversation/thread/list/unread-store.ts";
import { SendService } from "./conversation/thread/send/send-service.ts";
import { ThreadStore } from "./conversation/thread/thread-store.ts";
import { ClientToolExecutor } from "./conversation/tool-calls/client-tool-executor.ts";
import { DriveStore } from "./files/drive/drive-store.ts";
import { FileClient } from "./files/file-client.ts";
import { FsStore } from "./files/fs/fs-store.ts";
import type { ExternalAuthStore } from "./files/git/connecting/external-auth-store.ts";
import { AssetRenderCache } from "./files/previews/asset-render-cache.ts";
import { HoverPreviewStore } from "./files/previews/hover-preview-store.ts";
import { PreviewStore } from "./files/previews/preview-store.ts";
import type { StoragesStore } from "./files/storages-store.ts";
import { ApiClient } from "./ground/api/api-client.ts";
import { DesktopDbClient } from "./ground/db/desktop-db-client.ts";
import { LocaleStore } from "./ground/locale/locale-store.ts";
import { InstantOverlay } from "./ground/realtime/instant-overlay.ts";
import { MuxClient } from "./ground/realtime/mux-client.ts";
import { ServerReachability } from "./ground/realtime/server-reachability.ts";
import { SpaceBroadcast } from "./ground/realtime/space-broadcast.ts";
import { ToolMuxClient } from "./ground/realtime/tool-mux-client.ts";
import { EmptyModule, type RuntimeModule } from "./ground/stores/runtime-module.ts";
import { StorePlace } from "./ground/stores/store-place.ts";
import { SyncStore } from "./ground/sync/sync-store.ts";
import { ThemeStore } from "./ground/theme/theme-store.ts";
import { ToastStore } from "./ground/toasts/toast-store.ts";
import { UnsentStore } from "./ground/unsent/unsent-store.ts";
import type { RuntimeOptions } from "./runtime-options.ts";
import { AccountGateStore } from "./session/account-gate/account-gate-store.ts";
import type { AccountsStore } from "./session/accounts/accounts-store.ts";
import { WebAccounts } from "./session/accounts/web-accounts.ts";
import { ShellStore } from "./session/boot/shell-store.ts";
import { SyncStatusStore } from "./session/boot/sync-status-store.ts";
import { WallpaperGateStore } from "./session/boot/wallpaper-gate-store.ts";
import { MembershipStore } from "./session/members/membership-store.ts";
import { SessionStore } from "./session/session-store.ts";
import { AuthFlowStore } from "./session/sign-in/auth-flow-store.ts";
import type { SpaceSettings } from "./session/spaces/space-settings.ts";
import { SpaceStore } from "./session/spaces/space-store.ts";
import { FindOverlayStore } from "./workspace/find/find-overlay-store.ts";
import { FrameStore } from "./workspace/frame/frame-store.ts";
import { OnboardingStore } from "./workspace/onboarding/onboarding-store.ts";
import { ActionsStore } from "./workspace/palette/actions-store.ts";
import { PaneStore } from "./workspace/panes/pane-store.ts";
import type { AnnouncementsStore } from "./workspace/preferences/announcements-store.ts";
import { IncognitoPreference } from "./workspace/preferences/incognito-preference.ts";
import { UserPreferencesStore } from "./workspace/preferences/user-preferences-store.ts";
import { RecentsStore } from "./workspace/recents/recents-store.ts";
import type { SearchStore } from "./workspace/search/search-store.ts";
import type { MemoryPressureStore } from "./workspace/tabs/lifecycle/memory-pressure-store.ts";
import { TabsService } from "./workspace/tabs/switcher/tabs-service.ts";
import { RecentlyClosedStore } from "./workspace/windows/recently-closed-store.ts";
import { UrlIntakeStore } from "./workspace/windows/url-intake-store.ts";
import { WindowsStore } from "./workspace/windows/windows-store.ts";

/**
 * The widest form a factory may have. One that needs less simply leaves parameters out. The table
 * is checked against this type with `satisfies` rather than annotated with it, so that each entry
 * keeps its exact return type; an annotation would reduce every store to a plain `RuntimeModule`
 * in the types below.
 */
type MakeStore = (runtime: AppRuntime, options: RuntimeOptions) => RuntimeModule;

/**
 * Makes each store, in the order of creation. A constructor finds no other store on the runtime,
 * and not yet the answers of its platform. A platform's runtime hands in factories of its own for
 * the stores that it does differently.
 */
export const storeFactories = {
  // The order of the lines matters: an object lists such keys in the order they were written, so
  // moving an entry moves its store in any walk over the table. A table made by spreading this one
  // and then replacing an entry keeps the replaced entry in its old position.
  server: () => new ServerReachability(),
  // Takes just the address from the options. Only this entry and `db` use the options at all; the
  // others get what they need from the runtime.
  api: (runtime, options) => new ApiClient(runtime, options.apiUrl),
  instant: () => new InstantOverlay(),
  mux: (runtime) => new MuxClient(runtime),
  toolMux: (runtime) => new ToolMuxClient(runtime),
  debug: () => new DebugStore(),
  drive: (runtime) => new DriveStore(runtime),
  fs: (runtime) => new FsStore(runtime),
  thread: (runtime) => new ThreadStore(runtime),
  broadcast: (runtime) => new SpaceBroadcast(runtime),
  // `SearchStore` is imported as a type alone, so this module does not load its code. The property
  // is the place itself, not the store, and code that uses it has to go through the place. The
  // same holds for the other `StorePlace` entries; making one of them a direct store would need a
  // real import and would change the type that callers see.
  search: () => new StorePlace<SearchStore>(),
  actions: (runtime) => new ActionsStore(runtime),
  mentions: (runtime: AppRuntime) => new MentionsStore(runtime),
  toast: () => new ToastStore(),
  authFlow: (runtime) => new AuthFlowStore(runtime),
  // A good example of the rule for constructors: this store is made long before `session`,
  // `computer` and `accounts`, which it reads. Its constructor only keeps the runtime, and the
  // reactions that read those stores start in `init`. Since they fire immediately, `init` must not
  // run until the whole table has been made.
  accountGate: (runtime) => new AccountGateStore(runtime),
  syncStatus: (runtime) => new SyncStatusStore(runtime),
  unread: (runtime) => new UnreadStore(runtime),
  currentDeviceState: () => new CurrentDeviceStateStore(),
  userPreferences: (runtime) => new UserPreferencesStore(runtime),
  announcements: () => new StorePlace<AnnouncementsStore>(),
  incognito: (runtime) => new IncognitoPreference(runtime),
  computerSettings: (runtime) => new ComputerSettingsStore(runtime),
  liveSession: (runtime) => new LiveSessionStore(runtime),
  apiKeys: () => new StorePlace<ApiKeysStore>(),
  apps: (runtime) => new AppsStore(runtime),
  security: () => new StorePlace<SecurityStore>(),
  vault: () => new StorePlace<VaultStore>(),
  connections: (runtime) => new ConnectionsStore(runtime),
  onboarding: (runtime) => new OnboardingStore(runtime),
  storages: () => new StorePlace<StoragesStore>(),
  spaceSettings: () => new StorePlace<SpaceSettings>(),
  // Has a class of its own instead of the plain `StorePlace`, and is given the runtime.
  databases: (runtime) => new DatabasesPlace(runtime),
  databaseCredentials: () => new StorePlace<DatabaseCredentialsStore>(),
  automations: (runtime) => new AutomationsStore(runtime),
  // Without a cast the property has the type `EmptyModule`, so a platform's own factory must
  // return something that fits that type, and shared code sees no more than that through
  // `RuntimeStores`.
  ambient: () => new EmptyModule(),
  support: (runtime) => new SupportStore(runtime),
  files: (runtime) => new FileClient(runtime),
  unsent: (runtime) => new UnsentStore(runtime),
  send: (runtime) => new SendService(runtime),
  preview: () => new PreviewStore(),
  hoverPreview: (runtime) => new HoverPreviewStore(runtime),
  terminalSessionCache: (runtime) => new TerminalSessionCache(runtime),
  notification: () => new EmptyModule(),
  updates: () => new UpdatesStore(),
  membership: (runtime) => new MembershipStore(runtime),
  settings: (runtime) => new SettingsStore(runtime),
  customize: (runtime) => new CustomizeStore(runtime),
  // Of these six, nobody asks for more where there are no web pages (`canBrowse`).
  browserHistory: (runtime) => new VisitedPages(runtime) as BrowserHistoryStore,
  // The cast changes only what the compiler believes. The object is still an empty module, so code
  // must make sure that the platform has the real store before it uses members that only
  // `BookmarksStore` has; the compiler will not warn about it. The casts in the entries below work
  // the same way.
  bookmarks: () => new EmptyModule() as BookmarksStore,
  browserChallenge: () => new EmptyModule() as BrowserChallengeStore,
  omnibox: () => new EmptyModule() as OmniboxKeywordStore,
  browserImport: () => new EmptyModule() as BrowserImportStore,
  passwordFill: () => new EmptyModule() as PasswordFillStore,
  defaultBrowser: (runtime) => new DefaultBrowserStore(runtime),
  recents: (runtime) => new RecentsStore(runtime),
  homeScreen: () => new EmptyModule(),
  modelPreferences: (runtime) => new ModelPreferencesStore(runtime),
  urlIntake: (runtime) => new UrlIntakeStore(runtime),
  externalAuth: () => new StorePlace<ExternalAuthStore>(),
  assetCache: (runtime) => new AssetRenderCache(runtime),
  sync: (runtime) => new SyncStore(runtime),
  locale: (runtime) => new LocaleStore(runtime),
  theme: (runtime) => new ThemeStore(runtime),
  agentContext: (runtime) => new AgentContextCapture(runtime),
  location: (runtime) => new LocationStore(runtime),
  health: () => new HealthBridge(),
  agents: (runtime) => new AgentsStore(runtime),
  // Cast like the browser entries above: the type promises a `MemoryPressureStore`, while the
  // object made here is an empty module.
  memoryPressure: () => new EmptyModule() as MemoryPressureStore,
  tabs: (runtime) => new TabsService(runtime),
  windows: (runtime) => new WindowsStore(runtime),
  recentlyClosed: (runtime) => new RecentlyClosedStore(runtime),
  session: (runtime) => new SessionStore(runtime),
  space: (runtime) => new SpaceStore(runtime),
  computer: (runtime) => new ComputerStore(runtime),
  terminal: (runtime) => new TerminalStore(runtime),
  browser: (runtime) => new BrowserStore(runtime),
  audio: (runtime) => new AudioStore(runtime),
  wallpaperGate: (runtime) => new WallpaperGateStore(runtime),
  shell: (runtime) => new ShellStore(runtime),
  // Gets the options whole, because they also carry things that are not stores, such as the loader
  // of the database engine and the address of the sync service.
  db: (runtime, options) => new DesktopDbClient(runtime, options),
  // `baseStorage` and `env` are read at once, so the runtime must have them before the factories
  // run. `runtime.db` is read only when an account's database is to be deleted, which lets the
  // callback use whichever database client the runtime holds by then. The return type is written
  // out as `AccountsStore`, so that a platform can supply another implementation without having to
  // match `WebAccounts`.
  accounts: (runtime): AccountsStore =>
    new WebAccounts(runtime.baseStorage, runtime.env, (id) => runtime.db.deleteUserDatabase(id)),
  panes: (runtime) => new PaneStore(runtime),
  frame: (runtime) => new FrameStore(runtime),
  devTools: (runtime) => new DevToolsRegistry(runtime),
  toolExecutor: (runtime) => new ClientToolExecutor(runtime),
  findOverlay: () => new FindOverlayStore(),
} satisfies Record<string, MakeStore>;

/** The stores of a page; each is a property of its runtime. */
export type RuntimeStores = {
  /**
   * Takes the type from what the factory returns: `search` becomes `StorePlace<SearchStore>`,
   * `toast` becomes `ToastStore`, and `accounts` becomes `AccountsStore` because its factory
   * declares that.
   */
  [Name in keyof typeof storeFactories]: ReturnType<(typeof storeFactories)[Name]>;
};

/**
 * The union of the table's keys, so a misspelled store name fails to compile.
 */
export type StoreName = keyof RuntimeStores;

/**
 * The shape of a complete table, for a platform that replaces entries. No name may be missing, so
 * such a table is best begun by spreading `storeFactories`.
 */
export type StoreFactories = {
  /**
   * Each factory must return the type of its own property: one for `bookmarks` has to give a
   * `BookmarksStore`, and not just any module. Both arguments are on offer even where the shared
   * factory takes none, so a replacement may use the runtime or the options.
   */
  [Name in StoreName]: (runtime: AppRuntime, options: RuntimeOptions) => RuntimeStores[Name];
};
