export {
  entryAt,
  followPath,
  isOpenToWriting,
  isRunnable,
  namesInPath,
  nearestFolder,
  statsAt,
} from "#shared/device/disk-paths.ts";

/** Ids come from clients. No two give the same folder, also where the disk ignores letter case. */
export function folderName(id: string): string {
  const bytes = Buffer.from(id || "%").toString("latin1");
  return bytes.replace(/[^a-z0-9_-]/g, (byte) => {
    return `%${byte.charCodeAt(0).toString(16).padStart(2, "0")}`;
  });
}
