import type { SyncEngineModule } from "../sync/engine.ts";
import type { AnalyticsClient } from "../types/analytics.ts";
import type { RuntimeLogger } from "./ground/reporting/runtime-logger.ts";
import type { RuntimeStorage } from "./ground/storage/runtime-storage.ts";
import type { AuthClient } from "./session/auth/auth-client.ts";

export interface RuntimeOptions {
  auth: AuthClient;
  /** For keys that belong to this window. */
  storage: RuntimeStorage;
  /** For keys that all windows of the page's origin share; `storage` unless given. */
  baseStorage?: RuntimeStorage;
  env: string;
  /** Carries the page's requests; the platform's own unless given. */
  fetch?: typeof globalThis.fetch;
  /** Whether the local daemon started the program, so that the window runs this device's session. */
  daemonLaunched?: boolean;
  analytics?: AnalyticsClient;
  logger?: RuntimeLogger;
  apiUrl: string;
  syncServiceUrl: string;
  /** Loads the engine of the local database, when the first one is opened. */
  loadSyncEngine: () => Promise<SyncEngineModule>;
}
