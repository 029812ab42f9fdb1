import { t } from "@lingui/core/macro";
import { action, computed, observable } from "mobx";
import { foldLetters, keepFolded } from "../../../fold-letters.ts";
import type { DownloadNews, DownloadsBridge } from "../../../types/browser-downloads.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { failureText } from "../../ground/api/failure-text.ts";
import { whenIdle } from "../../ground/page/when-idle.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import type { ToastAction } from "../../ground/toasts/toast-store.ts";
import { groupByTime } from "../time-groups.ts";
import {
  type BrowserDownload,
  type DownloadRow,
  isOfDevice,
  toBrowserDownload,
} from "./browser-download.ts";
import { DownloadRecords } from "./download-records.ts";
import { LostDownloads } from "./lost-downloads.ts";

export interface DriveDestination {
  /** Null for the files that every space has. */
  containerId: string | null;
  parentPath: string;
}

export type DownloadListItem =
  | { kind: "header"; label: string; key: string }
  | { kind: "download"; dl: BrowserDownload; first: boolean; last: boolean; key: string };

/** In which the user can say what becomes of a file. */
const offerMs = 8000;

const searchTextOf = keepFolded(({ filename, url }: BrowserDownload) => `${filename}\n${url}`);

/** What web pages of the open space have saved. The shell puts the files among the user's downloads. */
export class BrowserDownloadsStore implements RuntimeModule {
  @observable accessor searchQuery = "";
  private readonly records: DownloadRecords;
  private readonly disposers = new Disposers();

  constructor(
    private readonly runtime: AppRuntime,
    private readonly bridge: DownloadsBridge,
  ) {
    this.records = new DownloadRecords(runtime);
  }

  init() {
    const { bridge, records, runtime } = this;
    const lost = new LostDownloads(runtime, records, bridge);
    this.disposers.add(
      bridge.onDownloadStarted((news) => this.begin(news)),
      bridge.onDownloadProgress((news) => records.note(news)),
      bridge.onDownloadDone((news) => this.finish(news)),
      whenIdle(() => this.disposers.add(lost.follow())),
    );
  }

  close() {
    this.disposers.dispose();
    this.records.close();
  }

  @computed get downloads(): readonly BrowserDownload[] {
    return this.records.rows.map((row) => this.toDownload(row));
  }

  get isReady(): boolean {
    return this.records.isRead;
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
    return this.records.ofTab(browserTabId, since).map((row) => this.toDownload(row));
  }

  hasActivityForTab(browserTabId: string, since: number): boolean {
    return this.downloadsForTab(browserTabId, since).some(
      ({ state, savedToSpace, savedToComputer }) =>
        state === "in_progress" || (state === "completed" && !savedToSpace && !savedToComputer),
    );
  }

  /** The user leaves the window. */
  forgetSecret() {
    this.records.forgetSecret();
  }

  async cancelDownload(downloadId: string): Promise<void> {
    await this.bridge.cancelDownload({ downloadId });
  }

  /** Asks where. False when the user cancels, or when it fails. */
  async handleSaveToDevice(downloadId: string): Promise<boolean> {
    const { toast, computer } = this.runtime;
    const { filename = "" } = this.records.live.get(downloadId) ?? {};
    const saved = await this.bridge.saveDownloadToDevice({ downloadId, filename });
    if (!saved.saved) {
      const failure = t`Could not save to this computer`;
      const actions = [this.offerToSave(downloadId)];
      if (saved.error)
        toast.custom({ type: "error", message: failure, duration: offerMs, actions });
      return false;
    }
    toast.success(t`Saved to this computer`);
    const place = { computer_id: computer.deviceComputerId, computer_file_path: saved.savedPath };
    await this.records.change(downloadId, place);
    return true;
  }

  async handleSaveToDrive(id: string, destination: DriveDestination): Promise<boolean> {
    const failure = await this.saveToDrive(id, destination);
    if (failure) this.runtime.toast.error(failure);
    return failure === null;
  }

  /** Answers why it has failed, for who shows that. */
  async saveToDrive(
    downloadId: string,
    { containerId, parentPath }: DriveDestination,
  ): Promise<string | null> {
    const { api, space, toast } = this.runtime;
    const spaceId = space.currentSpaceId;
    const download = this.records.live.get(downloadId);
    if ((download ?? this.records.find(downloadId))?.state !== "completed")
      return t`Download is not ready to save`;
    if (!download?.tempPath)
      return t`File is no longer available. Download it again to save to space.`;
    if (!spaceId) return t`No active space selected`;

    const { tempPath, filename, mimeType } = download;
    const path = [parentPath, filename].filter(Boolean).join("/");
    const target = { tempPath, filename, mimeType, spaceId, containerId, path };
    try {
      const authHeaders = await api.getHeadersForRequest();
      const apiUrl = api.baseUrl;
      const saved = await this.bridge.saveDownloadToDrive({ ...target, apiUrl, authHeaders });
      if (!saved.ok) return saved.message || t`Could not save to space`;
      toast.success(t`Saved to space`);
      await this.records.change(downloadId, {
        container_drive_item_id: saved.containerId ?? containerId,
        container_file_path: saved.path ?? path,
      });
      return null;
    } catch (error) {
      return `${t`Could not save to space`}: ${failureText(error)}`;
    }
  }

  async handleOpenDownload(downloadId: string): Promise<void> {
    const row = this.records.find(downloadId);
    const isHere = row && isOfDevice(row, this.runtime.computer.deviceComputerId);
    const savedPath = isHere ? row.computer_file_path : null;
    const filePath = savedPath ?? this.records.live.get(downloadId)?.tempPath;
    if (filePath && (await this.bridge.openDownloadFile({ filePath }))) return;
    this.runtime.toast.error(t`File is no longer available. Download it again to open it.`);
  }

  async revealFile(filePath: string): Promise<void> {
    await this.bridge.revealDownloadFile({ filePath });
  }

  async openDownloadsFolder(): Promise<void> {
    await this.bridge.openDownloadsFolder();
  }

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
    if (ended.length > 0) await this.records.remove(ended);
  }

  private begin(news: DownloadNews) {
    this.records.note(news);
    if (news.isOwn && !news.incognito) void this.records.write(news);
  }

  private finish(news: DownloadNews) {
    this.records.note(news);
    if (!news.isOwn) return;
    if (!news.incognito) void this.records.write(news);
    const { downloadId, filename, state } = news;
    const { toast } = this.runtime;
    if (state === "interrupted") toast.error(t`Couldn't download ${filename}`);
    if (state !== "completed") return;
    toast.custom({
      type: "success",
      title: filename,
      message: filename,
      description: t`Download complete`,
      duration: offerMs,
      actions: [this.offerToSave(downloadId)],
    });
  }

  private offerToSave(downloadId: string): ToastAction {
    return {
      id: "save",
      label: t`Save to this computer`,
      primary: true,
      onClick: () => void this.handleSaveToDevice(downloadId),
    };
  }

  private toDownload(row: DownloadRow): BrowserDownload {
    const { deviceComputerId } = this.runtime.computer;
    return toBrowserDownload(row, this.records.live.get(row.id), deviceComputerId);
  }
}
