import { t } from "@lingui/core/macro";
import { action, reaction } from "mobx";
import type { SqlRow } from "../../../sync/engine.ts";
import { actorIdOf } from "../../../types/active-session.ts";
import type {
  DownloadNews,
  DownloadsBridge,
  TabDownload,
} from "../../../types/browser-downloads.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { failureText } from "../../ground/api/failure-text.ts";
import { upsertSyncedRow } from "../../ground/db/synced-rows.ts";
import { whenIdle } from "../../ground/page/when-idle.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import { Turns } from "../../ground/stores/turns.ts";
import type { ToastAction } from "../../ground/toasts/toast-store.ts";
import { type DownloadRow, isOfDevice } from "./browser-download.ts";
import { BrowserDownloadsStore, type DriveDestination } from "./downloads-store.ts";

/** In which the user can say what becomes of a file. */
const offerMs = 8000;

/** The shell has the files until the user puts them somewhere; the rows tell all devices of them. */
export class DesktopDownloadsStore extends BrowserDownloadsStore {
  private readonly disposers = new Disposers();
  private readonly writes = new Turns();

  constructor(
    runtime: AppRuntime,
    private readonly bridge: DownloadsBridge,
  ) {
    super(runtime);
  }

  override init() {
    const { bridge } = this;
    this.disposers.add(
      bridge.onDownloadStarted((news) => this.begin(news)),
      bridge.onDownloadProgress((news) => this.note(news)),
      bridge.onDownloadDone((news) => this.finish(news)),
      whenIdle(() => this.disposers.add(this.followRows())),
    );
  }

  override close() {
    this.disposers.dispose();
    super.close();
  }

  override async cancelDownload(downloadId: string): Promise<void> {
    await this.bridge.cancelDownload({ downloadId });
  }

  override async handleSaveToDevice(downloadId: string): Promise<boolean> {
    const { toast, computer } = this.runtime;
    const { filename = "" } = this.live.get(downloadId) ?? {};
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
    await this.change(downloadId, place);
    return true;
  }

  override async saveToDrive(
    downloadId: string,
    { containerId, parentPath }: DriveDestination,
  ): Promise<string | null> {
    const { api, space, toast } = this.runtime;
    const spaceId = space.currentSpaceId;
    const download = this.live.get(downloadId);
    if ((download ?? this.find(downloadId))?.state !== "completed")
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
      await this.change(downloadId, {
        container_drive_item_id: saved.containerId ?? containerId,
        container_file_path: saved.path ?? path,
      });
      return null;
    } catch (error) {
      return `${t`Could not save to space`}: ${failureText(error)}`;
    }
  }

  override async handleOpenDownload(downloadId: string): Promise<void> {
    const row = this.find(downloadId);
    const isHere = row && isOfDevice(row, this.runtime.computer.deviceComputerId);
    const savedPath = isHere ? row.computer_file_path : null;
    const filePath = savedPath ?? this.live.get(downloadId)?.tempPath;
    if (filePath) return this.bridge.openDownloadFile({ filePath });
    this.runtime.toast.error(t`File is no longer available. Download it again to open it.`);
  }

  override async revealFile(filePath: string): Promise<void> {
    await this.bridge.revealDownloadFile({ filePath });
  }

  override async openDownloadsFolder(): Promise<void> {
    await this.bridge.openDownloadsFolder();
  }

  private find(downloadId: string): DownloadRow | undefined {
    return this.secret.get(downloadId) ?? this.table.rows.find(({ id }) => id === downloadId);
  }

  private begin(news: DownloadNews) {
    this.note(news);
    if (news.isOwn && !news.incognito) void this.write(news);
  }

  private finish(news: DownloadNews) {
    this.note(news);
    if (!news.isOwn) return;
    if (!news.incognito) void this.write(news);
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

  @action private note(download: TabDownload) {
    const { downloadId, incognito } = download;
    this.live.set(downloadId, download);
    if (!incognito) return;
    const known = this.secret.get(downloadId);
    const fields = this.fieldsOf(download);
    const empty = { container_drive_item_id: null, container_file_path: null };
    const begun = { ...empty, computer_file_path: null, started_at: Date.now() };
    this.secret.set(downloadId, { ...begun, ...known, ...fields, id: downloadId } as DownloadRow);
  }

  /** Whatever was written of it before. */
  private async write(download: TabDownload): Promise<void> {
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

  @action private async change(downloadId: string, fields: SqlRow): Promise<void> {
    const secret = this.secret.get(downloadId);
    if (secret) this.secret.set(downloadId, { ...secret, ...fields } as DownloadRow);
    else await this.runtime.db.update("browser_downloads", fields, "id = ?", [downloadId]);
  }

  /**
   * A row may say that its file is on the way, while the program has ended since or this page has loaded anew. And the end
   * of the program puts what nobody has saved where the user finds it.
   */
  private followRows() {
    const { computer } = this.runtime;
    void this.askShell();
    const asked = new Set<string>();
    return reaction(
      () => {
        const open = this.table.rows.filter(
          ({ state, computer_file_path }) =>
            state === "in_progress" || (state === "completed" && !computer_file_path),
        );
        return open.filter((row) => isOfDevice(row, computer.deviceComputerId));
      },
      (open) => {
        const unknown = open.filter(({ id }) => !this.live.has(id) && !asked.has(id));
        for (const { id } of unknown) asked.add(id);
        if (unknown.length > 0) void this.settle(unknown);
      },
      { fireImmediately: true },
    );
  }

  private async settle(unknown: readonly DownloadRow[]): Promise<void> {
    await this.askShell();
    const ids = unknown.flatMap(({ id }) => (this.live.has(id) ? [] : id));
    const places = (await this.bridge.takeDownloadPlaces({ ids })) ?? {};
    for (const { id, state } of unknown) {
      const place = places[id];
      const end = this.live.get(id)?.state ?? (place ? "completed" : "interrupted");
      const isOver = state === "in_progress" && end !== state;
      const fields = {
        ...(place && { computer_file_path: place }),
        ...(isOver && { state: end, completed_at: Date.now() }),
      };
      if (!place && !isOver) continue;
      // Another window may have been told of the place.
      const isOpen = "id = ? AND computer_file_path IS NULL";
      await this.runtime.db.update("browser_downloads", fields, isOpen, [id]);
    }
  }

  private async askShell(): Promise<void> {
    const downloads = await this.bridge.listDownloads();
    for (const download of downloads ?? []) this.note(download);
  }
}
