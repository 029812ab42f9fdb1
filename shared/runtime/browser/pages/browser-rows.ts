import { compareStructural, reaction } from "mobx";
import { deterministicUuid } from "../../../sync/deterministic-uuid.ts";
import type { SqlRow } from "../../../sync/engine.ts";
import { deleteKeptPages } from "../../../sync/queries/kept-pages.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { writeAll } from "../../ground/db/sql-writer.ts";
import { insertSyncedRow, upsertSyncedRow } from "../../ground/db/synced-rows.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import { Timer } from "../../ground/stores/timer.ts";
import type { PageView } from "./page-view.ts";

const ownProvider = "tovane";

/** Pages change their titles at any rate. */
const writeDelayMs = 500;

/** A title may blink day and night. After so many changes at one address, the next ones are told only so often. */
const promptChanges = 3;
const restlessDelayMs = 60_000;

interface Told {
  url: string;
  text: string;
  /** At this address. */
  changes: number;
  at: number;
}

interface ShownPage {
  view: PageView;
  computerId: string;
  row: SqlRow & { url: string };
}

/** Tells the space of this window's pages, but for incognito ones. They need no rows, and a failed write no notice. */
export class BrowserRows {
  private readonly told = new Map<string, Told>();
  private readonly restless = new Timer();
  private readonly parents = new Map<string, Promise<string>>();

  constructor(
    private readonly runtime: AppRuntime,
    private readonly windowId: string,
    private readonly listWindows: () => Promise<string[]>,
  ) {}

  follow(views: () => Iterable<PageView>): Disposer {
    const listPages = () => {
      const computerId = this.runtime.computer.deviceComputerId;
      if (!computerId) return [];
      return [...views()].flatMap((view): ShownPage[] => {
        const { isLive, incognito, url, title, favicon } = view.page;
        if (!isLive || incognito) return [];
        return [{ view, computerId, row: { url, title, favicon_url: favicon } }];
      });
    };
    const tell = (pages: ShownPage[]) => {
      for (const page of pages) {
        if (this.isRestless(page)) this.restless.start(restlessDelayMs, () => tell(listPages()));
        else void this.write(page);
      }
    };
    const options = { delay: writeDelayMs, equals: compareStructural, fireImmediately: true };
    const stop = reaction(listPages, tell, options);
    return () => {
      stop();
      this.restless.stop();
    };
  }

  /** It may be from before this page has loaded anew. */
  async remove(browserTabId: string): Promise<void> {
    this.told.delete(browserTabId);
    const { db } = this.runtime;
    await writeAll(db, deleteKeptPages(browserTabId)).catch(() => {});
    await db.delete("browser_tabs", "id = ?", [browserTabId]);
  }

  private isRestless({ view, row }: ShownPage): boolean {
    const last = this.told.get(view.browserTabId);
    if (last?.url !== row.url || last.text === JSON.stringify(row)) return false;
    return last.changes >= promptChanges && Date.now() - last.at < restlessDelayMs;
  }

  private async write({ view: { browserTabId, place }, computerId, row }: ShownPage) {
    const { url } = row;
    const text = JSON.stringify(row);
    const last = this.told.get(browserTabId);
    if (!place || last?.text === text) return;
    const earlier = last?.url === url ? last.changes + 1 : 0;
    this.told.set(browserTabId, { url, text, changes: earlier, at: Date.now() });
    const { sessionId, profileId, spaceId } = place;
    const shared = { computer_id: computerId, space_id: spaceId };
    try {
      const key = `${sessionId} ${computerId}`;
      const windowRow = this.parents.get(key) ?? this.writeParents(profileId, sessionId, shared);
      this.parents.set(key, windowRow);
      const parents = { session_id: sessionId, window_id: await windowRow };
      // The tab may come from another window.
      const changes = { ...parents, ...row };
      await upsertSyncedRow(this.runtime, "browser_tabs", browserTabId, changes, {
        ...shared,
        ...changes,
        provider_tab_id: browserTabId,
        incognito: 0,
        pinned: 0,
      });
      if (!last) await this.removeClosedWindows(sessionId);
    } catch {
      this.told.delete(browserTabId);
      this.parents.clear();
    }
  }

  /** Answers the id of the window's row. */
  private async writeParents(
    profileId: string,
    sessionId: string,
    shared: SqlRow,
  ): Promise<string> {
    const row = { ...shared, provider: ownProvider };
    const name = "Tovane browser";
    await this.insertOnce("browser_profiles", {
      ...row,
      id: profileId,
      name,
      provider_ref: shared.space_id ?? null,
    });
    await this.insertOnce("browser_sessions", { ...row, id: sessionId, profile_id: profileId });
    const id = deterministicUuid(sessionId, this.windowId);
    const window = { ...row, id, session_id: sessionId, provider_window_id: this.windowId };
    await this.insertOnce("browser_windows", { ...window, type: "normal", incognito: 0 });
    return id;
  }

  /** Their own pages have gone with them. */
  private async removeClosedWindows(sessionId: string): Promise<void> {
    const open = await this.listWindows();
    const where = `session_id = ? AND provider_window_id NOT IN (${open.map(() => "?").join()})`;
    if (open.length > 0)
      await this.runtime.db.delete("browser_windows", where, [sessionId, ...open]);
  }

  private async insertOnce(table: string, row: SqlRow): Promise<void> {
    const known = await this.runtime.db.getAll(`SELECT id FROM ${table} WHERE id = ?`, [
      row.id ?? null,
    ]);
    if (known.length === 0) await insertSyncedRow(this.runtime, table, row);
  }
}
