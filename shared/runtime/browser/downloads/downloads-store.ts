import { t } from "@lingui/core/macro";
import { action, computed, observable, runInAction } from "mobx";
import { foldLetters, keepFolded } from "../../../fold-letters.ts";
import { selectBrowserDownloads } from "../../../sync/queries/browser.ts";
import type { TabDownload } from "../../../types/browser-downloads.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import { SpaceRows } from "../../ground/sync/space-rows.ts";
import { groupByTime } from "../time-groups.ts";
import { type BrowserDownload, type DownloadRow, toBrowserDownload } from "./browser-download.ts";

export interface DriveDestination {
  /** Null for the files that every space has. */
  containerId: string | null;
  parentPath: string;
}

export type DownloadListItem =
  | { kind: "header"; label: string; key: string }
  | { kind: "download"; dl: BrowserDownload; first: boolean; last: boolean; key: string };

const searchTextOf = keepFolded(({ filename, url }: BrowserDownload) => `${filename}\n${url}`);

/** What web pages of the open space have saved. Only the desktop program has the files themselves. */
export class BrowserDownloadsStore implements RuntimeModule {
  @observable accessor searchQuery = "";
  protected readonly table: SpaceRows<DownloadRow>;
  /** Of this run of the program, by id. */
  protected readonly live = observable.map<string, TabDownload>([], { deep: false });
  /** Incognito pages leave no rows in the space. */
  protected readonly secret = observable.map<string, DownloadRow>([], { deep: false });

  constructor(protected readonly runtime: AppRuntime) {
    this.table = new SpaceRows(runtime, selectBrowserDownloads);
  }

  init() {}

  close() {
    this.table.close();
  }

  @computed get downloads(): readonly BrowserDownload[] {
    return this.table.rows.map((row) => this.toDownload(row));
  }

  get isReady(): boolean {
    return this.table.isRead;
  }

  @computed get hasCompleted(): boolean {
    return this.downloads.some(({ state }) => state === "completed");
  }

  @computed get flatItems(): readonly DownloadListItem[] {
    const wanted = foldLetters(this.searchQuery);
    const found = this.downloads.filter((download) => searchTextOf(download).includes(wanted));
    const groups = groupByTime(found, ({ startedAt }) => startedAt, Date.now());
    return groups.flatMap(({ label, rows }) => [
      { kind: "header" as const, label, key: `h-${label}` },
      ...rows.map((dl, index) => ({
        kind: "download" as const,
        dl,
        first: index === 0,
        last: index === rows.length - 1,
        key: dl.id,
      })),
    ]);
  }

  @action setSearchQuery(query: string) {
    this.searchQuery = query;
  }

  /**
   * The downloads that have begun since then, also of an incognito tab, and all of this run of the program: the tab may come
   * from another window, or have loaded anew.
   */
  downloadsForTab(browserTabId: string, since: number): BrowserDownload[] {
    return this.rowsOfTab(browserTabId, since).map((row) => this.toDownload(row));
  }

  hasActivityForTab(browserTabId: string, since: number): boolean {
    return this.downloadsForTab(browserTabId, since).some(
      ({ state, savedToSpace, savedToComputer }) =>
        state === "in_progress" || (state === "completed" && !savedToSpace && !savedToComputer),
    );
  }

  @action forgetSecret() {
    for (const id of this.secret.keys()) this.live.delete(id);
    this.secret.clear();
  }

  async cancelDownload(_id: string): Promise<void> {}

  /** Asks where. False when the user cancels, or when it fails. */
  async handleSaveToDevice(_id: string): Promise<boolean> {
    return false;
  }

  async handleSaveToDrive(id: string, destination: DriveDestination): Promise<boolean> {
    const failure = await this.saveToDrive(id, destination);
    if (failure) this.runtime.toast.error(failure);
    return failure === null;
  }

  /** Answers why it has failed, for who shows that. */
  async saveToDrive(_id: string, _destination: DriveDestination): Promise<string | null> {
    return t`Could not save to space`;
  }

  async handleOpenDownload(_id: string): Promise<void> {}
  async revealFile(_path: string): Promise<void> {}
  async openDownloadsFolder(): Promise<void> {}

  async handleRemoveDownload(id: string): Promise<void> {
    await this.runtime.db.delete("browser_downloads", "id = ?", [id]);
    this.runtime.toast.success(t`Removed from downloads`);
  }

  /** Also those that have failed. */
  async clearCompleted(): Promise<void> {
    const { currentSpaceId } = this.runtime.space;
    const ended = "space_id = ? AND state <> 'in_progress'";
    await this.runtime.db.delete("browser_downloads", ended, [currentSpaceId]);
  }

  /** The downloads that do not run any more. Files of other tabs may still wait to be saved. */
  async clearForTab(browserTabId: string, since: number): Promise<void> {
    const listed = this.downloadsForTab(browserTabId, since);
    const ended = listed.flatMap(({ id, state }) => (state === "in_progress" ? [] : id));
    if (ended.length === 0) return;
    runInAction(() => {
      for (const id of ended) this.secret.delete(id);
    });
    const marks = ended.map(() => "?").join();
    await this.runtime.db.delete("browser_downloads", `id IN (${marks})`, ended);
  }

  /** Downloads of other tabs are not looked at, so that a page that saves something concerns its own tab alone. */
  private rowsOfTab(browserTabId: string, since: number): DownloadRow[] {
    const rows = [...this.secret.values(), ...this.table.rows];
    return rows.filter(
      ({ id, browser_tab_id, started_at }) =>
        browser_tab_id === browserTabId && (started_at >= since || this.live.has(id)),
    );
  }

  private toDownload(row: DownloadRow): BrowserDownload {
    const { deviceComputerId } = this.runtime.computer;
    return toBrowserDownload(row, this.live.get(row.id), deviceComputerId);
  }
}
