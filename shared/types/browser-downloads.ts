import type { DownloadEnd } from "./browser-engine.ts";

/** What the client asks of the files that web pages save, and hears of them. */
export interface DownloadsBridge {
  /** The downloads of this run of the program that the window's user may see; of incognito pages only its own. Null once it closes. */
  listDownloads(): Promise<TabDownload[] | null>;
  /** Of earlier runs, by id: where the program has put them. It tells so until it ends again. */
  takeDownloadPlaces(request: { ids: string[] }): Promise<Record<string, string> | null>;
  cancelDownload(request: { downloadId: string }): Promise<void>;
  /** Asks the user where. */
  saveDownloadToDevice(request: { downloadId: string; filename: string }): Promise<SavedDownload>;
  saveDownloadToDrive(request: DriveUpload): Promise<DriveUploadResult>;
  /** In Base64. */
  readDownloadFile(request: { tempPath: string }): Promise<{ data: string; size: number }>;
  /** False when nothing lies there any more. */
  openDownloadFile(request: { filePath: string }): Promise<boolean>;
  revealDownloadFile(request: { filePath: string }): Promise<void>;
  openDownloadsFolder(): Promise<void>;
  cleanupDownloads(): Promise<void>;

  onDownloadStarted(listener: (download: DownloadNews) => void): () => void;
  onDownloadProgress(listener: (download: DownloadNews) => void): () => void;
  onDownloadDone(listener: (download: DownloadNews) => void): () => void;
}

export interface TabDownload {
  downloadId: string;
  browserTabId: string;
  spaceId: string;
  incognito: boolean;
  filename: string;
  url: string;
  mimeType?: string;
  /** 0 unless the site tells. */
  totalBytes: number;
  receivedBytes: number;
  state: "in_progress" | DownloadEnd;
  /** Names the file in this run, also when it has been moved. Null until it is whole. */
  tempPath: string | null;
}

export interface DownloadNews extends TabDownload {
  /** All windows of the user hear of it. This one tells the user, and keeps the row. */
  isOwn: boolean;
}

export type SavedDownload = { saved: true; savedPath: string } | { saved: false; error?: string };

export interface DriveUpload {
  tempPath: string;
  filename: string;
  mimeType?: string;
  spaceId: string;
  /** Without one it goes to the files that every space has. */
  containerId: string | null;
  /** In the container, with the name. */
  path: string;
  apiUrl: string;
  authHeaders?: Record<string, string>;
}

export type DriveUploadResult =
  { ok: true; containerId: string | null; path: string | null } | { ok: false; message: string };
