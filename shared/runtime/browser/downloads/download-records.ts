import { action, observable } from "mobx";
import type { SqlRow } from "../../../sync/engine.ts";
import { selectBrowserDownloads } from "../../../sync/queries/browser.ts";
import { actorIdOf } from "../../../types/active-session.ts";
import type { TabDownload } from "../../../types/browser-downloads.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { upsertSyncedRow } from "../../ground/db/synced-rows.ts";
import { Turns } from "../../ground/stores/turns.ts";
import { SpaceRows } from "../../ground/sync/space-rows.ts";
import type { DownloadRow } from "./browser-download.ts";

/** What is known of downloads: by their rows on all devices, and by the shell of those in this run of the program. */
export class DownloadRecords {
  /** Of this run, by id. */
  readonly live = observable.map<string, TabDownload>([], { deep: false });
  /** Incognito pages leave no rows in the space. */
  private readonly secret = observable.map<string, DownloadRow>([], { deep: false });
  private readonly table: SpaceRows<DownloadRow>;
  private readonly writes = new Turns();

  constructor(private readonly runtime: AppRuntime) {
    this.table = new SpaceRows(runtime, selectBrowserDownloads);
  }

  close() {
    this.table.close();
  }

  get isRead(): boolean {
    return this.table.isRead;
  }

  /** Without those of incognito pages. */
  get rows(): readonly DownloadRow[] {
    return this.table.rows;
  }

  find(downloadId: string): DownloadRow | undefined {
    return this.secret.get(downloadId) ?? this.rows.find(({ id }) => id === downloadId);
  }

  /** Downloads of other tabs are not looked at, so that a page that saves something concerns its own tab alone. */
  ofTab(browserTabId: string, since: number): DownloadRow[] {
    return [...this.secret.values(), ...this.rows].filter(
      ({ id, browser_tab_id, started_at }) =>
        browser_tab_id === browserTabId && (started_at >= since || this.live.has(id)),
    );
  }

  @action note(download: TabDownload) {
    const { downloadId, incognito } = download;
    this.live.set(downloadId, download);
    if (!incognito) return;
    const known = this.secret.get(downloadId);
    const fields = this.fieldsOf(download);
    const empty = { container_drive_item_id: null, container_file_path: null };
    const begun = { ...empty, computer_file_path: null, started_at: Date.now() };
    this.secret.set(downloadId, { ...begun, ...known, ...fields, id: downloadId } as DownloadRow);
  }

  /** Has all devices know of it, whatever was written of it before. */
  async write(download: TabDownload): Promise<void> {
    const { downloadId, state, totalBytes } = download;
    const fields = this.fieldsOf(download);
    const { activeSession } = this.runtime.session;
    if (!activeSession) return;
    const changed = { state, total_bytes: totalBytes, completed_at: fields.completed_at };
    const whole = {
      ...fields,
      space_id: download.spaceId,
      user_id: actorIdOf(activeSession),
      started_at: Date.now(),
    };
    // The next start makes up for what could not be written.
    await this.writes
      .take(() => upsertSyncedRow(this.runtime, "browser_downloads", downloadId, changed, whole))
      .catch(() => {});
  }

  @action async change(downloadId: string, fields: SqlRow): Promise<void> {
    const secret = this.secret.get(downloadId);
    if (secret) this.secret.set(downloadId, { ...secret, ...fields } as DownloadRow);
    else await this.runtime.db.update("browser_downloads", fields, "id = ?", [downloadId]);
  }

  @action async remove(downloadIds: readonly string[]): Promise<void> {
    for (const id of downloadIds) this.secret.delete(id);
    const marks = downloadIds.map(() => "?").join();
    await this.runtime.db.delete("browser_downloads", `id IN (${marks})`, [...downloadIds]);
  }

  @action forgetSecret() {
    for (const id of this.secret.keys()) this.live.delete(id);
    this.secret.clear();
  }

  private fieldsOf({ browserTabId, filename, url, mimeType, totalBytes, state }: TabDownload) {
    return {
      browser_tab_id: browserTabId,
      filename,
      url,
      mime_type: mimeType ?? null,
      total_bytes: totalBytes,
      state,
      computer_id: this.runtime.computer.deviceComputerId,
      completed_at: state === "in_progress" ? null : Date.now(),
    };
  }
}
