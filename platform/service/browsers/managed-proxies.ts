import type { Row } from "#shared/sync/schema.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal } from "../refusal.ts";

const noProxy = "There is no proxy here, pages load directly";

/** Keeps who wants a proxy for a browser, and from which country. There is none yet, and the rows say so. */
export class ManagedProxies {
  constructor(private readonly parts: Pick<ServiceParts, "browsers" | "clock" | "database">) {}

  /** Earlier versions wrote that browsers had one. */
  correctRows(): void {
    const sql = "SELECT * FROM browser_profiles WHERE proxy_state IN ('connecting', 'proxied')";
    const profiles = this.parts.database.all(sql) as Row<"browser_profiles">[];
    for (const profile of profiles) this.reconnect(profile);
  }

  enable(profile: Row<"browser_profiles">, country: string | undefined): void {
    this.connect(profile, JSON.stringify({ country }));
  }

  /** With the same settings, over another connection. */
  reconnect(profile: Row<"browser_profiles">): void {
    if (!profile.proxy_config) throw new Refusal(409, "The managed proxy is off.");
    this.connect(profile, profile.proxy_config);
  }

  disable(profile: Row<"browser_profiles">): void {
    this.write(profile, { proxy_config: null, proxy_state: "direct", proxy_reason: null });
  }

  private connect(profile: Row<"browser_profiles">, config: string) {
    this.write(profile, {
      proxy_config: config,
      proxy_state: "fallback-direct",
      proxy_reason: noProxy,
      proxy_checked_at: this.parts.clock.now(),
    });
  }

  private write({ id }: Row<"browser_profiles">, values: Partial<Row<"browser_profiles">>) {
    this.parts.browsers.write("browser_profiles", id, values);
  }
}
