import type { directoryNotFound, fileNotFound } from "#shared/types/failure-codes.ts";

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
