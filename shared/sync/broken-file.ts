/** In SQLite's words. A full disk or a failed statement leaves the file whole. */
const brokenFile = /database disk image is malformed|file is not a database/;

/** Whether an error of the engine tells that the database file is spoilt, and can't be repaired by another try. */
export function isBrokenFile({ message }: Error): boolean {
  return brokenFile.test(message);
}
