import type { SqlRow } from "#shared/sync/engine.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal } from "../refusal.ts";

const connectMs = 1000;

const failure = "The proxy did not answer in time";

/** Plays the proxies through which browsers reach the web. The first connection of each fails, and later ones hold. */
export class ManagedProxies {
  /** Ends the connecting of a profile's proxy. */
  private readonly connecting = new Map<string, () => void>();

  constructor(
    private readonly parts: Pick<ServiceParts, "browsers" | "clock" | "database" | "rows">,
  ) {}

  /** Goes on with what connected when the service ended. */
  start(): void {
    const sql = "SELECT * FROM browser_profiles WHERE proxy_state = 'connecting'";
    for (const profile of this.parts.database.all(sql)) this.settleSoon(profile as SqlRow);
  }

  close(): void {
    for (const cancel of this.connecting.values()) cancel();
    this.connecting.clear();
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
    this.stopConnecting(String(profile.id));
    this.write(profile, { proxy_config: null, proxy_state: "direct", proxy_reason: null });
  }

  private connect(profile: SqlRow, config: string) {
    this.write(profile, { proxy_config: config, proxy_state: "connecting", proxy_reason: null });
    this.settleSoon(profile);
  }

  private settleSoon(profile: SqlRow) {
    const { clock, rows } = this.parts;
    const id = String(profile.id);
    this.stopConnecting(id);
    const isFirst = profile.proxy_checked_at === null;
    const cancel = clock.after(connectMs, () => {
      this.connecting.delete(id);
      if (!rows.read("browser_profiles", id)) return;
      this.write(profile, {
        proxy_state: isFirst ? "fallback-direct" : "proxied",
        proxy_reason: isFirst ? failure : null,
        proxy_checked_at: clock.now(),
      });
    });
    this.connecting.set(id, cancel);
  }

  private stopConnecting(id: string) {
    this.connecting.get(id)?.();
    this.connecting.delete(id);
  }

  private write({ id }: SqlRow, values: SqlRow) {
    this.parts.browsers.write("browser_profiles", String(id), values);
  }
}
