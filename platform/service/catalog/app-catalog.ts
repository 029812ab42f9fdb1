import { randomUUID } from "node:crypto";
import type { SqlRow, SqlValue } from "#shared/sync/engine.ts";
import { SYNC_SCHEMA } from "#shared/sync/schema.ts";
import type { ServiceParts } from "../parts.ts";
import type { RowWrite } from "../sync/synced-rows.ts";
import { appIcon } from "./app-icon.ts";
import catalog from "./catalog.json" with { type: "json" };

/** A row of `apps`, in which columns with JSON may be objects. */
export type CatalogEntry = { slug: string; id?: string } & Record<
  string,
  SqlValue | object | undefined
>;

const noColumns: SqlRow = Object.fromEntries(
  Object.keys(SYNC_SCHEMA.apps.columns).map((name) => [name, null]),
);

/** When the entries of the file came out. */
const dates = { created_at: Date.UTC(2025, 10, 3), published_at: Date.UTC(2026, 0, 12) };

/** The apps and connectors that every space is offered, and how many spaces have them. */
export class AppCatalog {
  constructor(private readonly parts: Pick<ServiceParts, "database" | "rows">) {}

  start(): void {
    this.put(
      catalog.map(({ icon: _, ...entry }) => {
        // The drive, where apps lie, knows only a picture that the row has.
        const icon = entry.source.type === "app" && appIcon(entry.id);
        const icon_url = icon ? `data:image/svg+xml,${encodeURIComponent(icon)}` : null;
        return { ...dates, ...entry, icon_url };
      }),
    );
    this.parts.rows.onChange((write) => {
      if (write?.table === "drive_items") this.noteItem(write);
    });
  }

  /** An entry with a known slug takes the place of that. */
  put(entries: readonly CatalogEntry[]): void {
    const { database, rows } = this.parts;
    const ids = new Map(
      database.all("SELECT slug, id FROM apps").map(({ slug, id }) => [slug, id]),
    );
    database.transaction(() => {
      for (const entry of entries) {
        const id = String(ids.get(entry.slug) ?? entry.id ?? randomUUID());
        const before: SqlRow | null = rows.read("apps", id);
        const row: SqlRow = {
          ...noColumns,
          is_public: 1,
          is_listed_in_store: 1,
          ...asColumns(entry),
          id,
          install_count: before?.install_count ?? 0,
          installed_space_ids: before?.installed_space_ids ?? "[]",
        };
        // Clients would be sent all of it at each start.
        const isKnown = before && Object.keys(before).every((name) => before[name] === row[name]);
        if (!isKnown) rows.write("apps", id, row);
      }
    });
  }

  /** Items also go by the drive's trash, or with their space. */
  private noteItem({ before, after }: RowWrite) {
    const [was, is] = [before, after].map((row) => (row && !row.deleted_at && row.app_id) || null);
    if (was === is) return;
    for (const appId of [was, is]) if (appId) this.count(String(appId));
  }

  private count(appId: string) {
    const { database, rows } = this.parts;
    if (!rows.read("apps", appId)) return;
    const sql = `SELECT DISTINCT space_id FROM drive_items WHERE app_id = ? AND deleted_at IS NULL`;
    const spaceIds = database.all(sql, [appId]).map(({ space_id }) => space_id);
    rows.write("apps", appId, {
      install_count: spaceIds.length,
      installed_space_ids: JSON.stringify(spaceIds),
    });
  }
}

function asColumns(entry: CatalogEntry): SqlRow {
  const columns = Object.entries(entry).map(([name, value = null]) => {
    const isStored = value === null || typeof value !== "object";
    return [name, isStored ? value : JSON.stringify(value)];
  });
  return Object.fromEntries(columns);
}
