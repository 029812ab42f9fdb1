import type { ServiceParts } from "../parts.ts";
import { WorkQueue } from "../work-queue.ts";
import { checkConfig } from "./app-config.ts";
import { findApp } from "./known-app.ts";

type Parts = Pick<
  ServiceParts,
  "appPreviews" | "clock" | "containers" | "database" | "hostedComputers" | "rows"
>;

/** As clients know the reasons. */
export type ConfigAnswer =
  { ok: true } | { ok: false; reason: "missing-or-invalid" | "no-checkout" | "unreachable" };

/** Keeps the rows of apps in step with their `tovane.config.ts`, which only their computers can read. */
export class AppConfigs {
  /** Each reading is a process. */
  private readonly work = new WorkQueue();
  private readonly running = new Map<string, Promise<ConfigAnswer>>();

  constructor(private readonly parts: Parts) {}

  read(appId: string): Promise<ConfigAnswer> {
    return this.work.ask(appId, () => {
      const answer = this.readNow(appId).finally(() => this.running.delete(appId));
      this.running.set(appId, answer);
      return answer;
    });
  }

  /** For an app whose files have just come: its computer may have seen that already, and has them all. */
  readFirst(appId: string): Promise<ConfigAnswer> {
    return this.running.get(appId) ?? this.read(appId);
  }

  private async readNow(appId: string): Promise<ConfigAnswer> {
    const { appPreviews, clock, database, hostedComputers, rows } = this.parts;
    const { computerId, folder } = findApp(this.parts, appId) ?? {};
    if (!computerId || !folder) return { ok: false, reason: "no-checkout" };
    const line = await hostedComputers.reach(computerId);
    const given = await line?.call("apps.readConfig", { folder }).catch(() => undefined);
    if (given === undefined) return { ok: false, reason: "unreachable" };
    const item = rows.read("drive_items", appId);
    const reading = checkConfig(given);
    if (!reading.ok) {
      // The last one that could be read holds until then.
      if (item && item.app_config_error !== reading.error) {
        rows.write("drive_items", appId, { app_config_error: reading.error });
      }
      return { ok: false, reason: "missing-or-invalid" };
    }
    const app_config = JSON.stringify(reading.config);
    if (item?.app_config === app_config && item.app_config_error === null) return { ok: true };
    database.transaction(() => {
      const columns = { app_config, app_config_error: null, updated_at: clock.now() };
      rows.write("drive_items", appId, columns);
      const app = findApp(this.parts, appId);
      if (app) appPreviews.followConfig(app);
    });
    return { ok: true };
  }
}
