import type { SqlRow } from "../../../sync/engine.ts";
import type { TabDownload } from "../../../types/browser-downloads.ts";

/** A row of `browser_downloads`. */
export type DownloadRow = SqlRow & {
  id: string;
  browser_tab_id: string;
  filename: string;
  url: string;
  mime_type: string | null;
  total_bytes: number | null;
  state: TabDownload["state"];
  container_drive_item_id: string | null;
  container_file_path: string | null;
  computer_id: string | null;
  computer_file_path: string | null;
  started_at: number;
  completed_at: number | null;
};

/** A file that a web page has saved, and what has become of it. */
export interface BrowserDownload {
  id: string;
  filename: string;
  url: string;
  mimeType: string | null;
  /** 0 when the site has not told. */
  totalBytes: number;
  receivedBytes: number;
  state: TabDownload["state"];
  startedAt: number;
  completedAt: number | null;
  browserTabId: string;
  containerDriveItemId: string | null;
  containerFilePath: string | null;
  computerId: string | null;
  computerFilePath: string | null;
  savedToSpace: boolean;
  savedToComputer: boolean;
  /** It came to this device. */
  isLocalComputer: boolean;
  /** It lies where this device can open it. */
  canOpen: boolean;
}

/** `live` is what this run of the program knows of it. */
export function toBrowserDownload(
  row: DownloadRow,
  live: TabDownload | undefined,
  deviceId: string | null,
): BrowserDownload {
  const state = row.state === "in_progress" ? (live?.state ?? row.state) : row.state;
  const totalBytes = live?.totalBytes || row.total_bytes || 0;
  const savedToComputer = row.computer_file_path !== null;
  const isLocalComputer = isOfDevice(row, deviceId);
  return {
    id: row.id,
    filename: row.filename,
    url: row.url,
    mimeType: row.mime_type,
    totalBytes,
    receivedBytes: live?.receivedBytes ?? (state === "completed" ? totalBytes : 0),
    state,
    startedAt: row.started_at,
    completedAt: row.completed_at,
    browserTabId: row.browser_tab_id,
    containerDriveItemId: row.container_drive_item_id,
    containerFilePath: row.container_file_path,
    computerId: row.computer_id,
    computerFilePath: row.computer_file_path,
    savedToSpace: row.container_file_path !== null,
    savedToComputer,
    isLocalComputer,
    canOpen: Boolean(live?.tempPath) || (savedToComputer && isLocalComputer),
  };
}

/** A device that has not joined the space yet has no id there. */
export function isOfDevice({ computer_id }: DownloadRow, deviceId: string | null): boolean {
  return computer_id === null || computer_id === deviceId;
}
