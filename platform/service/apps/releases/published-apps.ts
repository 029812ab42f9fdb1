import { randomBytes, randomUUID } from "node:crypto";
import type { Row } from "#shared/sync/schema.ts";
import { isReservedAppSlug, isValidAppSlug, slugifyAppName } from "#shared/url/app-slug.ts";
import type { ServiceParts } from "../../parts.ts";
import { Refusal } from "../../refusal.ts";
import { appDomain } from "../../settings.ts";
import { type AppComponent, runnableComponents } from "../app-config.ts";
import type { KnownApp } from "../known-app.ts";

/** An app that has been published, as users reach it. */
export interface PublishedApp {
  itemId: string;
  /** Of its row in `apps`. */
  id: string;
  /** The release that is live. */
  jobId: string | null;
  slug: string;
  isPublic: boolean;
  /** Of that release. */
  components: AppComponent[];
}

/** An app has one by its slug, and one that stays when that changes. */
const appHostPattern = new RegExp(
  `^(?:local--([\\w-]+)|tovane-([\\da-f-]{36}))\\.${appDomain.replaceAll(".", "\\.")}$`,
);

type Parts = Pick<ServiceParts, "clock" | "database" | "rows">;

/** Without those in the trash, which may come back. */
const select = `SELECT item_id, published_apps.app_id, job_id, slug, is_public, definition
  FROM published_apps
  JOIN apps ON apps.id = published_apps.app_id
  JOIN drive_items ON drive_items.id = item_id AND drive_items.deleted_at IS NULL
  JOIN spaces ON spaces.id = drive_items.space_id AND spaces.deleted_at IS NULL`;

/** The rows of `apps` that stand for apps of drives. Each has an address of its own. */
export class PublishedApps {
  constructor(private readonly parts: Parts) {}

  /** The catalogue calls an app as its members do. */
  start(): void {
    const { database, rows } = this.parts;
    rows.onChange((write) => {
      const { after, before, table } = write ?? {};
      if (table !== "drive_items" || !before || !after || before.name === after.name) return;
      const sql = "SELECT app_id FROM published_apps WHERE item_id = ?";
      const [app] = database.all(sql, [String(after.id)]);
      const title = rows.read(table, String(after.id))?.name;
      if (app) rows.write("apps", String(app.app_id), { title });
    });
  }

  get all(): PublishedApp[] {
    return this.parts.database.all(`${select} ORDER BY item_id`).map(read);
  }

  find(itemId: string | null | undefined): PublishedApp | null {
    return this.findBy("item_id = ?", itemId ?? "");
  }

  /** The app that a request's `Host` leads to. */
  ofHost(host: string): PublishedApp | null {
    const hostname = hostnameOf(host);
    const [isOfAppDomain, slug, itemId] = appHostPattern.exec(hostname) ?? [];
    if (itemId) return this.find(itemId);
    if (isOfAppDomain) return this.findBy("slug = ?", slug ?? "");
    return this.findBy(
      "item_id = (SELECT drive_item_id FROM app_domains WHERE hostname = ? AND status = 'active')",
      hostname,
    );
  }

  /** Whether only an app may answer there, if there is one. */
  isHostOfApp(host: string): boolean {
    const hostname = hostnameOf(host);
    // As most requests ask for the service itself.
    if (/^(localhost|127\.0\.0\.1)$/.test(hostname)) return false;
    return hostname.endsWith(`.${appDomain}`) || this.ofHost(host) !== null;
  }

  /** For routes that concern what users reach. */
  reach(itemId: string): PublishedApp {
    const app = this.find(itemId);
    if (app) return app;
    throw new Refusal(409, "Publish this app first.");
  }

  /** This commit is what users are to get. The first time gives the app its address. */
  publish({ id, name, spaceId }: KnownApp, commit: string): PublishedApp {
    const { clock, database, rows } = this.parts;
    const known = this.find(id);
    const appId = known?.id ?? randomUUID();
    const now = clock.now();
    database.transaction(() => {
      if (!known) database.run("INSERT INTO published_apps VALUES (?, ?, NULL)", [id, appId]);
      rows.write("apps", appId, {
        ...(!known && {
          space_id: spaceId,
          slug: this.freeSlug(name),
          is_public: 0,
          is_listed_in_store: 0,
          created_at: now,
        }),
        title: name,
        published_at: now,
        published_commit_hash: commit,
        updated_at: now,
      });
      rows.write("drive_items", id, { app_id: appId, updated_at: now });
    });
    return this.find(id) as PublishedApp;
  }

  setPublic(itemId: string, isPublic: boolean): void {
    this.write(itemId, { is_public: isPublic ? 1 : 0 });
  }

  setSlug(itemId: string, slug: string): void {
    if (!isValidAppSlug(slug)) throw new Refusal(400, `"${slug}" is no address of an app.`);
    if (isReservedAppSlug(slug)) throw new Refusal(400, `No app can have the address "${slug}".`);
    if (slug === this.reach(itemId).slug) return;
    if (this.isTaken(slug)) throw new Refusal(409, `Another app has the address "${slug}".`);
    this.write(itemId, { slug });
  }

  /** From now on the addresses lead to this release. */
  goLive(itemId: string, jobId: string, commit: string, config: object): void {
    const { database } = this.parts;
    const definition = JSON.stringify({ ...config, launch: launchOf(config) });
    database.transaction(() => {
      database.run("UPDATE published_apps SET job_id = ? WHERE item_id = ?", [jobId, itemId]);
      this.write(itemId, { definition }, { deployed_commit_hash: commit });
    });
  }

  /** Clients read both rows as one, and go by the time of the item's. */
  private write(itemId: string, app: Partial<Row<"apps">>, item: Partial<Row<"drive_items">> = {}) {
    const { clock, database, rows } = this.parts;
    const { id } = this.reach(itemId);
    const updated_at = clock.now();
    database.transaction(() => {
      rows.write("apps", id, { ...app, updated_at });
      rows.write("drive_items", itemId, { ...item, updated_at });
    });
  }

  private findBy(condition: string, value: string): PublishedApp | null {
    const [row] = this.parts.database.all(`${select} WHERE ${condition}`, [value]);
    return row ? read(row) : null;
  }

  private freeSlug(name: string): string {
    const wished = slugifyAppName(name) || `app-${randomBytes(4).toString("hex")}`;
    for (let count = 1; ; count++) {
      const slug = count === 1 ? wished : slugifyAppName(`${wished.slice(0, 44)}-${count}`);
      if (!isReservedAppSlug(slug) && !this.isTaken(slug)) return slug;
    }
  }

  private isTaken(slug: string): boolean {
    return this.parts.database.all("SELECT 1 FROM apps WHERE slug = ?", [slug]).length > 0;
  }
}

function hostnameOf(host: string): string {
  return host.toLowerCase().replace(/\.?(:\d+)?$/, "");
}

function read({ item_id, app_id, job_id, slug, is_public, definition }: Record<string, unknown>) {
  return {
    itemId: String(item_id),
    id: String(app_id),
    jobId: job_id ? String(job_id) : null,
    slug: String(slug),
    isPublic: is_public === 1,
    components: runnableComponents(definition),
  };
}

/** What the catalogue opens. */
function launchOf(config: object): object {
  const page = runnableComponents(JSON.stringify(config)).find(({ type }) => type === "ui");
  return page ? { type: "component", component: page.name } : { type: "none" };
}
