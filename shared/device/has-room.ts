import { statfsSync } from "node:fs";

/** With less room databases fail already, and Chromium waits for ever. */
const leastRoomBytes = 2 ** 20;

/** False when the disk of this folder is full, or has no room for so much. */
export function hasRoom(folder: string, bytes = leastRoomBytes): boolean {
  const { bavail, bsize } = statfsSync(folder);
  return bavail * bsize >= bytes;
}
