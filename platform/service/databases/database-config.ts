import type { Row } from "#shared/sync/schema.ts";

/** What the column `provider_config` says of a database. Clients read it too. */
export interface DatabaseConfig {
  /** The secrets that hold its addresses. */
  secretIds?: { dbUri?: string };
  /** Absent while realtime sync is off. */
  sync?: { status: "pending" | "deploying" | "ready" | "error"; url?: string; error?: string };
}

export function readConfig({ provider_config }: Row<"databases">): DatabaseConfig {
  return JSON.parse(provider_config ?? "{}");
}
