import type { SqlRow } from "#shared/sync/engine.ts";

/** What the column `provider_config` says of a database. Clients read it too. */
export interface DatabaseConfig {
  /** The secrets that hold its addresses. */
  secretIds?: { dbUri?: string };
  /** Absent while realtime sync is off. */
  sync?: { status: "pending" | "deploying" | "ready" | "error"; url?: string; error?: string };
}

export function readConfig({ provider_config }: SqlRow): DatabaseConfig {
  return JSON.parse(String(provider_config ?? "{}"));
}
