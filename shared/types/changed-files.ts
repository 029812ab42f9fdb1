import { isRecord, listOf, parseJson } from "../json.ts";

/** "ours" is the version of the checkout, "theirs" the one that a merge brings. */
export type ConflictSide = "ours" | "theirs";

export interface ChangedFile {
  path: string;
  /** The two letters of git's short status, without blanks: "M", "??", "UU". */
  status: string;
  /** Of a file that a merge could not put together; 0 when someone has solved it. */
  conflictMarkerCount?: number;
  /** The merge that is under way has brought the change. */
  isMerged?: boolean;
  /** Of a conflict for which somebody has chosen one. */
  chosenSide?: ConflictSide;
}

const mergeConflictCodes = new Set(["DD", "AU", "UD", "UA", "DU", "AA", "UU"]);

export function isConflicted({ status }: ChangedFile): boolean {
  return mergeConflictCodes.has(status);
}

/** What the last check of a repository has found, out of `uncommitted_files` of its row. */
export function recordedFiles(json: unknown): ChangedFile[] {
  return listOf(parseJson(json)).flatMap((entry) => {
    if (!isRecord(entry)) return [];
    const { s: status, p: path, c: markers, m: isMerged, v: side } = entry;
    if (typeof status !== "string" || typeof path !== "string") return [];
    const count = typeof markers === "number" ? { conflictMarkerCount: markers } : {};
    const chosenSide = (["ours", "theirs"] as const).find((one) => one === side);
    const merge = { ...(isMerged === true && { isMerged }), ...(chosenSide && { chosenSide }) };
    return [{ path, status, ...count, ...merge }];
  });
}

/** What a repository is in the middle of, until it is ended or given up. */
export type GitOperation = "merge" | "rebase" | "cherry-pick" | "revert";
