import { hasRoom } from "#shared/device/has-room.ts";

export const fullDiskText = "The disk of the service is full.";

/** Copies leave so much to all else that writes on this disk. */
const roomForOthersBytes = 2 ** 27;

/** To be asked before each file of a copy. */
export function requireRoom(folder: string, size: number): void {
  if (!hasRoom(folder, size + roomForOthersBytes)) throw new Error(fullDiskText);
}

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
  if (hasRoom(folder)) return error;
  // A service that can't start says no more than this.
  return Object.assign(error, { code: "ENOSPC", message: `${fullDiskText} (${error.message})` });
}
