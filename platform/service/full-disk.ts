import { statfsSync } from "node:fs";

export const fullDiskText = "The disk of the service is full.";

/** With less room SQLite may fail already. */
const leastRoomBytes = 2 ** 20;

export function isDiskFull(error: unknown): boolean {
  const { code } = error as NodeJS.ErrnoException;
  return code === "ENOSPC" || code === "EDQUOT";
}

/** SQLite has one error for all that a disk can refuse. */
export function withDiskCode(error: unknown, folder: string): unknown {
  if (
    !(error instanceof Error) ||
    !/^(disk I\/O error|database or disk is full)/.test(error.message)
  )
    return error;
  const { bavail, bsize } = statfsSync(folder);
  if (bavail * bsize >= leastRoomBytes) return error;
  // A service that can't start says no more than this.
  return Object.assign(error, { code: "ENOSPC", message: `${fullDiskText} (${error.message})` });
}
