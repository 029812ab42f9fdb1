/*
 * Reads and changes what the signed-in user has settled for extensions in the open space. Reads go
 * through a map over the followed rows and fall back to defaults where an extension has no row.
 * Writes go through change, which takes them in turn, reads the row afresh from the database and
 * updates or inserts it. A getter therefore shows a new value only once the followed rows have
 * caught up.
 */
import { computed } from "mobx";
import { listOf, parseJson, parseRecord } from "../../../json.ts";
import type { SqlRow } from "../../../sync/engine.ts";
import {
  selectExtensionPreference,
  selectExtensionPreferences,
} from "../../../sync/queries/browser-preferences.ts";
import { isUuid } from "../../../sync/row-id.ts";
import type { SiteAccessMode } from "../../../types/extensions.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { insertSyncedRow } from "../../ground/db/synced-rows.ts";
import { Turns } from "../../ground/stores/turns.ts";
import { SpaceRows } from "../../ground/sync/space-rows.ts";

/**
 * What a new row holds besides the changed fields. These values mean the same as having no row, so
 * pinning an extension for the first time doesn't alter its site access.
 */
const startValues: SqlRow = {
  pinned: 0,
  site_access_mode: "on-click",
  allowed_sites: null,
  sort_order: null,
  shortcut_overrides: null,
};

/** What a user has settled for extensions in the open space, by the ids of their rows. */
export class ExtensionPreferencesStore {
  private readonly preferences: SpaceRows;
  /** The first change of an extension makes its row. */
  private readonly changes = new Turns();

  constructor(private readonly runtime: AppRuntime) {
    this.preferences = new SpaceRows(runtime, (spaceId, userId) =>
      selectExtensionPreferences(userId, spaceId),
    );
  }

  get isRead(): boolean {
    return this.preferences.isRead;
  }

  whenRead(): Promise<void> {
    return this.preferences.whenRead();
  }

  close() {
    this.preferences.close();
  }

  isPinned(extensionId: string): boolean {
    return this.rowOf(extensionId)?.pinned === 1;
  }

  siteAccessModeFor(extensionId: string): SiteAccessMode {
    const mode = this.rowOf(extensionId)?.site_access_mode;
    // A missing row and any unknown value count as on-click, so a damaged row never opens all
    // sites.
    return mode === "this-site" || mode === "all-sites" ? mode : "on-click";
  }

  allowedSitesFor(extensionId: string): string[] {
    return sitesIn(this.rowOf(extensionId));
  }

  /** By the names of the extension's commands. */
  shortcutOverridesFor(extensionId: string): Record<string, string> {
    return shortcutsIn(this.rowOf(extensionId));
  }

  setPinned(extensionId: string, isPinned: boolean): Promise<void> {
    return this.change(extensionId, () => ({ pinned: isPinned ? 1 : 0 }));
  }

  setSiteAccessMode(extensionId: string, mode: SiteAccessMode): Promise<void> {
    return this.change(extensionId, () => ({ site_access_mode: mode }));
  }

  setAllowedSites(extensionId: string, sites: readonly string[]): Promise<void> {
    // An empty list is stored as null, just as in a row that never had sites.
    return this.change(extensionId, () => ({
      allowed_sites: sites.length ? JSON.stringify(sites) : null,
    }));
  }

  /** Lets an extension into this site, besides those that it may enter already. */
  allowSite(extensionId: string, origin: string): Promise<void> {
    // Starts from the sites in the row at its turn, so two calls in quick succession both keep
    // their site. The set drops repeats: adding A to A and B leaves two. List and mode are written
    // together, so neither holds without the other.
    return this.change(extensionId, (row) => ({
      allowed_sites: JSON.stringify([...new Set([...sitesIn(row), origin])]),
      site_access_mode: "this-site",
    }));
  }

  /** Without a shortcut the command has its own again. */
  setShortcutOverride(
    extensionId: string,
    command: string,
    shortcut?: string | null,
  ): Promise<void> {
    return this.change(extensionId, (row) => {
      // Takes out the command's earlier entry first, so that a blank shortcut simply leaves it
      // out. “ Ctrl+E ” is stored as “Ctrl+E”, while a text of spaces counts as none.
      const { [command]: _, ...others } = shortcutsIn(row);
      const chosen = shortcut?.trim();
      const overrides = chosen ? { ...others, [command]: chosen } : others;
      const hasAny = Object.keys(overrides).length > 0;
      return { shortcut_overrides: hasAny ? JSON.stringify(overrides) : null };
    });
  }

  /**
   * One map serves the lookups until the rows change. If an extension had two rows, the later one
   * would win.
   */
  @computed private get byExtension(): ReadonlyMap<unknown, SqlRow> {
    return new Map(this.preferences.rows.map((row) => [row.browser_extension_id, row]));
  }

  private rowOf(extensionId: string): SqlRow | undefined {
    return this.byExtension.get(extensionId);
  }

  /** Goes by the row as it is then, which the change before may have made. */
  private change(extensionId: string, fieldsFor: (row?: SqlRow) => SqlRow): Promise<void> {
    const { db, session, space } = this.runtime;
    // Taken when the change is asked for, not when its turn comes. If the user switches spaces in
    // between, it still goes to the space it was meant for.
    const [userId, spaceId] = [session.user?.id, space.currentSpaceId];
    // Without a user, a space or a valid id the change is dropped, and the promise resolves all
    // the same.
    if (!userId || !spaceId || !isUuid(extensionId)) return Promise.resolve();
    // Reading and writing have to be one turn. Two first changes at the same time would otherwise
    // both find no row and insert one each.
    return this.changes.take(async () => {
      const [row] = await db.getAll(...selectExtensionPreference(userId, spaceId, extensionId));
      const fields = fieldsFor(row);
      // Writes just the changed fields, so the other columns keep what they hold.
      if (row) await db.update("browser_extension_preferences", fields, "id = ?", [String(row.id)]);
      else {
        // The changed fields come last and override the defaults: a first setPinned gives a row
        // with pinned 1 and the mode on-click.
        await insertSyncedRow(this.runtime, "browser_extension_preferences", {
          id: crypto.randomUUID(),
          user_id: userId,
          space_id: spaceId,
          browser_extension_id: extensionId,
          ...startValues,
          ...fields,
        });
      }
    });
  }
}

function sitesIn(row: SqlRow | undefined): string[] {
  // Items that aren't text are left out, so callers can rely on a list of strings.
  return listOf(parseJson(row?.allowed_sites)).filter((site) => typeof site === "string");
}

/**
 * Leaves out what isn't text or is blank. With “ Ctrl+E ” stored for open and an empty text for
 * close, the result has just open, as “Ctrl+E”.
 */
function shortcutsIn(row: SqlRow | undefined): Record<string, string> {
  const stored = Object.entries(parseRecord(row?.shortcut_overrides) ?? {});
  return Object.fromEntries(
    stored.flatMap(([command, shortcut]) => {
      const text = typeof shortcut === "string" ? shortcut.trim() : "";
      return text ? [[command, text]] : [];
    }),
  );
}
