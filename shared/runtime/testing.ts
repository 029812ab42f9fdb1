import type { DownloadsBridge } from "../types/browser-downloads.ts";
import { AppRuntime } from "./app-runtime.ts";
import { BrowserDownloadsStore } from "./browser/downloads/downloads-store.ts";
import { WebPagesStore } from "./browser/pages/web-pages-store.ts";
import { webPageStores } from "./browser/web-page-stores.ts";
import type { RuntimeStorage } from "./ground/storage/runtime-storage.ts";
import { loadLateCode } from "./load-late-code.ts";
import type { RuntimeOptions } from "./runtime-options.ts";
import type { RuntimeStores, StoreFactories, StoreName } from "./runtime-stores.ts";
import { AuthClient } from "./session/auth/auth-client.ts";
import { unauthenticated } from "./session/auth/auth-token.ts";
import { loadTabCode } from "./workspace/tabs/create-tab.ts";

// A test opens tabs and sends as soon as its runtime stands.
await Promise.all([loadTabCode(), loadLateCode()]);

/** What a test puts in the place of stores: only the members that it needs. */
export type FakeStores = {
  [Name in StoreName]?: Partial<Pick<RuntimeStores[Name], keyof RuntimeStores[Name]>>;
};

export function memoryStorage(entries = new Map<string, string>()): RuntimeStorage {
  return {
    get: (key) => entries.get(key) ?? null,
    set: (key, value) => void entries.set(key, value),
    remove: (key) => void entries.delete(key),
    clear: () => entries.clear(),
    keys: () => [...entries.keys()],
  };
}

/** Gives this API token to whoever asks; without one, everybody is refused. */
export function testAuth(token?: string): AuthClient {
  const auth = new AuthClient();
  auth.configureTokenFetcher(async () => (token ? { ok: true, token } : unauthenticated));
  return auth;
}

/** Gives a real store other members, also where it only computes them. */
export function replaceMembers<Store extends object>(store: Store, members: object): Store {
  return Object.defineProperties(store, Object.getOwnPropertyDescriptors(members));
}

/** A runtime without a page, for tests of its stores. */
export function testRuntime(
  fakes: FakeStores = {},
  options: Partial<RuntimeOptions> = {},
): AppRuntime {
  return new AppRuntime(
    {
      auth: testAuth(),
      storage: memoryStorage(),
      env: "local",
      apiUrl: "https://api.test",
      syncServiceUrl: "https://sync.test",
      loadSyncEngine: noSyncEngine,
      ...options,
    },
    {
      browser: webPages,
      ...webPageStores,
      ...fakeFactories(withoutHistory(fakes)),
      ...fakeFactories(fakes),
    },
  );
}

/** The pages of tabs, with no engine that shows them. */
function webPages(runtime: AppRuntime): WebPagesStore {
  return new WebPagesStore(runtime, new BrowserDownloadsStore(runtime, {} as DownloadsBridge));
}

/** The browsing history asks for its rows by itself, which the fake of a database may not know. */
function withoutHistory({ db }: FakeStores): FakeStores {
  return db && !("syncStream" in db) ? { browserHistory: { recentRows: [] } } : {};
}

export async function noSyncEngine(): Promise<never> {
  throw new Error("This test opens no database.");
}

/** Gives each fake the lifecycle of a store, unless it brings its own. */
export function fakeFactories(fakes: FakeStores): Partial<StoreFactories> {
  const factories = Object.entries(fakes).map(([name, fake]) => {
    // Defined on the fake itself, which may be observable or change during the test.
    for (const member of ["init", "close"]) {
      if (!(member in fake)) Object.defineProperty(fake, member, { value() {} });
    }
    return [name, () => fake];
  });
  return Object.fromEntries(factories);
}
