/*
 * Records the downloads of this run and tells the windows concerned. Each engine event replaces
 * the record under its download id, taking window, tab and space from the placement or, without
 * one, from the previous record. Who may know is worked out anew for each message and listing,
 * from the user and the windows then open. Uploads are tracked apart, only while they run.
 */
import type { DownloadNews, DriveUpload, TabDownload } from "#shared/types/browser-downloads.ts";
import type { EngineEvent } from "#shared/types/browser-engine.ts";
import type { Shell } from "../shell.ts";
import type { ShellWindow } from "../windows/shell-window.ts";
import { isIncognito, type TabPlacement } from "./tab-placements.ts";

interface OwnedDownload {
  download: TabDownload;
  /**
   * Null when nobody is signed in to the window; such a download belongs to all windows without a
   * user.
   */
  userId: string | null;
  /** The window of the tab, or the last one that it had. */
  shellWindow: ShellWindow;
}

/** Whose the files are that web pages save in this run. They go on when their tab closes, and when its window does. */
export class TabDownloads {
  private readonly known = new Map<string, OwnedDownload>();
  /** On their way into the drive of a space. */
  private readonly uploading = new Set<DriveUpload>();

  constructor(private readonly shell: Shell) {}

  get uploads(): string[] {
    return Array.from(this.uploading, ({ filename }) => filename);
  }

  async whileUploading<Result>(upload: DriveUpload, sent: Promise<Result>): Promise<Result> {
    this.uploading.add(upload);
    // Runs on success and failure alike. Entries are told apart by object, so two uploads of the
    // same filename are both listed.
    return sent.finally(() => this.uploading.delete(upload));
  }

  listFor(shellWindow: ShellWindow): TabDownload[] {
    const all = [...this.known.values()];
    return all
      .filter((owned) => this.windowsOf(owned).includes(shellWindow))
      .map(({ download }) => download);
  }

  handle({ payload }: Extract<EngineEvent, { type: "download" }>, placement?: TabPlacement) {
    const { id, state, fileName, url, mimeType, totalBytes, bytesReceived, tempPath } = payload;
    const known = this.known.get(id);
    // The placement comes first, so a download follows its tab into another window.
    const shellWindow = placement?.shellWindow ?? known?.shellWindow;
    const place = placement ?? known?.download;
    // An event with neither a placement nor an earlier record belongs to nobody and is dropped.
    if (!shellWindow || !place) return;
    const isRunning = state === "started" || state === "progress";
    // `incognito` is settled by the first event, because later ones may come without a placement
    // to judge by.
    const download: TabDownload = {
      downloadId: id,
      browserTabId: place.browserTabId,
      spaceId: place.spaceId,
      incognito: known?.download.incognito ?? (placement !== undefined && isIncognito(placement)),
      filename: fileName,
      url,
      mimeType,
      totalBytes,
      receivedBytes: bytesReceived,
      state: isRunning ? "in_progress" : state,
      tempPath,
    };
    const userId = known?.userId ?? this.userOf(shellWindow);
    const owned = { download, userId, shellWindow };
    this.known.set(id, owned);
    // The first running event gives "Started", even if its state is "progress"; later ones give
    // "Progress". Any other state gives "Done", also when nothing came before it.
    const event = isRunning ? (known ? "Progress" : "Started") : "Done";
    this.tell(owned, `browser:onDownload${event}`);
  }

  private tell(owned: OwnedDownload, channel: string) {
    const windows = this.windowsOf(owned);
    // When the tab's window has closed, the first remaining one takes its place, so exactly one
    // window has `isOwn` set.
    const own = windows.includes(owned.shellWindow) ? owned.shellWindow : windows[0];
    for (const window of windows) {
      const news: DownloadNews = { ...owned.download, isOwn: window === own };
      window.browserTabs.sendToRenderer(channel, news);
    }
  }

  private windowsOf({ download, userId, shellWindow }: OwnedDownload): ShellWindow[] {
    const windows = this.shell.registry.getAll().filter((each) => this.userOf(each) === userId);
    // After an incognito tab's window has closed this list is empty, and nobody is told.
    return download.incognito ? windows.filter((each) => each === shellWindow) : windows;
  }

  private userOf({ id }: ShellWindow): string | null {
    return this.shell.getAccountsRegistry().getUserForWindow(id);
  }
}
