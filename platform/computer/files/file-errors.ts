import { statsAt } from "#shared/device/disk-paths.ts";
import {
  type directoryNotFound,
  type fileNotFound,
  nameRefusedText,
} from "#shared/types/failure-codes.ts";

const missingCodes = ["ENOENT", "ENOTDIR", "ENAMETOOLONG", "ELOOP"];
const fullCodes = ["ENOSPC", "EDQUOT"];
const deniedCodes = ["EACCES", "EPERM"];

/** Has an operation on the disk fail in words that clients know. */
export async function orExplain<Result>(
  missing: typeof directoryNotFound | typeof fileNotFound,
  operation: Promise<Result>,
): Promise<Result> {
  try {
    return await operation;
  } catch (error) {
    const { code = "", message } = error as NodeJS.ErrnoException;
    if (missingCodes.includes(code)) throw new Error(missing);
    if (fullCodes.includes(code)) throw new Error("The disk of the computer is full.");
    throw new Error(deniedCodes.includes(code) ? "Permission denied" : message);
  }
}

/** Why nothing could get a name in this folder. Some disks answer one that they refuse as if the folder was missing. */
export function namingError(error: unknown, folder: string): unknown {
  const { code } = error as NodeJS.ErrnoException;
  const isRefused = code === "EINVAL" || (code === "ENOENT" && statsAt(folder) !== null);
  return isRefused ? new Error(nameRefusedText) : error;
}
