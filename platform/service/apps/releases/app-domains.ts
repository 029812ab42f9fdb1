import { randomUUID } from "node:crypto";
import type { Row } from "#shared/sync/schema.ts";
import { fileHostPattern } from "../../file-host/file-hosts.ts";
import type { ServiceParts } from "../../parts.ts";
import { Refusal } from "../../refusal.ts";
import { appDomain } from "../../settings.ts";
import { messengerHostName } from "../../support/messenger-host.ts";
import { isWebSite } from "../../web-sites/site-hosts.ts";
import { previewHostName } from "../preview-host.ts";
import { releaseHostName } from "./production-rows.ts";
import type { PublishedApp } from "./published-apps.ts";

type Parts = Pick<ServiceParts, "clock" | "database" | "rows" | "settings">;

const hostnamePattern = /^(?=.{1,253}$)([a-z\d]([a-z\d-]{0,61}[a-z\d])?\.)+[a-z][a-z\d-]*[a-z\d]$/;

const leadsNowhere = 'Only names that end in ".localhost" lead to this service.';

/** Host names that members choose for their apps, one for each. */
export class AppDomains {
  constructor(private readonly parts: Parts) {}

  /** Earlier versions took any name, and had it wait for records at its provider. */
  correctRows(): void {
    const { database, rows } = this.parts;
    const waiting = database.all("SELECT id, hostname FROM app_domains WHERE dns_records <> '[]'");
    for (const { id, hostname } of waiting) {
      const isHere = String(hostname).endsWith(".localhost");
      rows.write("app_domains", String(id), {
        status: isHere ? "active" : "error",
        validation_error: isHere ? null : leadsNowhere,
        dns_records: "[]",
      });
    }
  }

  add(app: PublishedApp, typed: string): Row<"app_domains"> {
    const { clock, database, rows } = this.parts;
    const hostname = typed.trim().toLowerCase().replace(/\.$/, "");
    if (!hostnamePattern.test(hostname)) throw new Refusal(400, `"${hostname}" is no host name.`);
    if (this.isOfService(hostname)) {
      throw new Refusal(400, `"${hostname}" leads to Tovane itself, and can't show an app.`);
    }
    if (!hostname.endsWith(".localhost")) throw new Refusal(400, leadsNowhere);
    const [taken] = database.all("SELECT * FROM app_domains WHERE hostname = ?", [hostname]);
    if (taken?.drive_item_id === app.itemId) return taken as Row<"app_domains">;
    if (taken) throw new Refusal(409, `Another app has the domain "${hostname}".`);
    if (this.find(app)) throw new Refusal(409, "This app has a domain. Disconnect that first.");
    const id = randomUUID();
    const now = clock.now();
    rows.write("app_domains", id, {
      space_id: rows.read("drive_items", app.itemId)?.space_id ?? null,
      drive_item_id: app.itemId,
      hostname,
      fly_app_name: releaseHostName(app.itemId),
      component_name: app.components.find(({ type }) => type === "ui")?.name ?? null,
      // Such a name leads to this machine by itself.
      status: "active",
      dns_records: "[]",
      created_at: now,
      updated_at: now,
    });
    return this.reach(app);
  }

  check(app: PublishedApp): Row<"app_domains"> {
    this.parts.rows.write("app_domains", this.reach(app).id, {
      last_checked_at: this.parts.clock.now(),
    });
    return this.reach(app);
  }

  remove(app: PublishedApp): void {
    const row = this.find(app);
    if (row) this.parts.rows.write("app_domains", row.id, null);
  }

  private find({ itemId }: PublishedApp): Row<"app_domains"> | null {
    const sql = "SELECT * FROM app_domains WHERE drive_item_id = ?";
    return (this.parts.database.all(sql, [itemId])[0] as Row<"app_domains"> | undefined) ?? null;
  }

  private reach(app: PublishedApp): Row<"app_domains"> {
    const row = this.find(app);
    if (row) return row;
    throw new Refusal(404, "This app has no domain.");
  }

  /** An app there would get what the client, or a document, keeps in the browser. */
  private isOfService(hostname: string): boolean {
    const { pageOrigins, samplesUrl } = this.parts.settings;
    const ownHosts = [...pageOrigins, samplesUrl].map((url) => new URL(url).hostname);
    return (
      ownHosts.includes(hostname) ||
      `.${hostname}`.endsWith(`.${appDomain}`) ||
      previewHostName(hostname) !== null ||
      fileHostPattern.test(hostname) ||
      messengerHostName.test(hostname) ||
      isWebSite(hostname)
    );
  }
}
