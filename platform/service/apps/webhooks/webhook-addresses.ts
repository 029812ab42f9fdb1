import { randomBytes } from "node:crypto";
import type { ServiceParts } from "../../parts.ts";

export const webhooksPath = "/hooks";

/** A process of an app, which stays the same from release to release. */
export interface CalledProcess {
  itemId: string;
  name: string;
}

/** Gives each process an address that nobody can guess. Whoever knows it may call the process. */
export class WebhookAddresses {
  constructor(private readonly parts: Pick<ServiceParts, "database" | "settings">) {}

  of({ itemId, name }: CalledProcess): string {
    const { database, settings } = this.parts;
    const key = randomBytes(24).toString("base64url");
    database.run("INSERT OR IGNORE INTO webhook_keys VALUES (?, ?, ?)", [key, itemId, name]);
    const sql = "SELECT key FROM webhook_keys WHERE item_id = ? AND component_name = ?";
    const [known] = database.all(sql, [itemId, name]);
    return `${settings.url}${webhooksPath}/${known?.key}`;
  }

  find(key: string): CalledProcess | null {
    const sql = "SELECT item_id AS itemId, component_name AS name FROM webhook_keys WHERE key = ?";
    return (this.parts.database.all(sql, [key])[0] as unknown as CalledProcess | undefined) ?? null;
  }
}
