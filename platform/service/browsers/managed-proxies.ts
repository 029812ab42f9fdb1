import type { SqlRow } from "#shared/sync/engine.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal } from "../refusal.ts";

const noProxy = "There is no proxy here, pages load directly";

/** Keeps who wants a proxy for a browser, and from which country. There is none yet, and the rows say so. */
export class ManagedProxies {
  constructor(private readonly parts: Pick<ServiceParts, "browsers" | "clock" | "database">) {}

  /** Earlier versions wrote that browsers had one. */
  correctRows(): void {
    const sql = "SELECT * FROM browser_profiles WHERE proxy_state IN ('connecting', 'proxied')";
    for (const profile of this.parts.database.all(sql)) this.reconnect(profile as SqlRow);
  }

  enable(profile: SqlRow, country: string | undefined): void {
    this.connect(profile, JSON.stringify({ country }));
  }

  /** With the same settings, over another connection. */
  reconnect(profile: SqlRow): void {
    if (!profile.proxy_config) throw new Refusal(409, "The managed proxy is off.");
    this.connect(profile, String(profile.proxy_config));
  }

  disable(profile: SqlRow): void {
    this.write(profile, { proxy_config: null, proxy_state: "direct", proxy_reason: null });
  }

  private connect(profile: SqlRow, config: string) {
    this.write(profile, {
      proxy_config: config,
      proxy_state: "fallback-direct",
      proxy_reason: noProxy,
      proxy_checked_at: this.parts.clock.now(),
    });
  }

  private write({ id }: SqlRow, values: SqlRow) {
    this.parts.browsers.write("browser_profiles", String(id), values);
  }
}
