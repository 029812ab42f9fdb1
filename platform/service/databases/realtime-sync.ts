import type { Row } from "#shared/sync/schema.ts";
import type { ServiceParts } from "../parts.ts";
import { type DatabaseConfig, readConfig } from "./database-config.ts";

type Parts = Pick<ServiceParts, "clock" | "database" | "rows" | "settings">;

const stepMs = 1000;
const failingName = "mock-fail";

/** Plays how the realtime sync of a database is set up. No changes are ever sent. */
export class RealtimeSync {
  private readonly cancels = new Map<string, () => void>();

  constructor(private readonly parts: Parts) {}

  /** Goes on with what the last service has left undone. That may have had another port. */
  start(): void {
    for (const row of this.parts.database.all("SELECT * FROM databases") as Row<"databases">[]) {
      const { sync } = readConfig(row);
      const url = this.urlOf(row.id);
      if (sync?.url && sync.url !== url) this.write(row.id, { ...sync, url });
      this.goOn(row.id);
    }
  }

  close(): void {
    for (const cancel of this.cancels.values()) cancel();
  }

  enable(databaseId: string): void {
    this.write(databaseId, { status: "pending" });
    this.goOn(databaseId);
  }

  disable(databaseId: string): void {
    this.write(databaseId, undefined);
    this.goOn(databaseId);
  }

  private goOn(databaseId: string) {
    this.cancels.get(databaseId)?.();
    this.cancels.delete(databaseId);
    const status = this.statusOf(databaseId);
    if (status !== "pending" && status !== "deploying") return;
    const cancel = this.parts.clock.after(stepMs, () => {
      this.write(databaseId, status === "pending" ? { status: "deploying" } : this.end(databaseId));
      this.goOn(databaseId);
    });
    this.cancels.set(databaseId, cancel);
  }

  private end(databaseId: string): DatabaseConfig["sync"] {
    const name = this.parts.rows.read("databases", databaseId)?.name;
    if (name?.startsWith(failingName)) {
      return { status: "error", error: "The changes of this database can't be followed." };
    }
    return { status: "ready", url: this.urlOf(databaseId) };
  }

  private urlOf(databaseId: string): string {
    return `${this.parts.settings.url}/database-changes/${databaseId}`;
  }

  private statusOf(databaseId: string) {
    const row = this.parts.rows.read("databases", databaseId);
    return row && readConfig(row).sync?.status;
  }

  private write(databaseId: string, sync: DatabaseConfig["sync"]) {
    const { clock, rows } = this.parts;
    const row = rows.read("databases", databaseId);
    if (!row) return;
    rows.write("databases", databaseId, {
      provider_config: JSON.stringify({ ...readConfig(row), sync }),
      updated_at: clock.now(),
    });
  }
}
