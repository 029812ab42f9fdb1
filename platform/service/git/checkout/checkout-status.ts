import type { GitOperation } from "#shared/types/changed-files.ts";

/** A text that git holds. */
export interface FileVersion {
  mode: string;
  id: string;
}

/** "ours" is the version of the checkout, "theirs" the one that a merge brings. */
export type Side = "ours" | "theirs";

export interface ChangedFile {
  /** The two letters of git's short status, without blanks: "M", "??", "UU". */
  status: string;
  path: string;
  /** Only of a file that a merge could not put together; 0 once somebody has solved it. */
  conflictMarkerCount?: number;
  /** The merge that is under way has brought the change. */
  isMerged?: boolean;
  /** Of a conflict; null where a side has deleted the file. */
  versions?: Record<Side, FileVersion | null>;
  /** Of a conflict for which somebody has chosen one. */
  chosenSide?: Side;
  /** Git's id of the text in the index; null where that has the file no more. */
  indexedId?: string | null;
  /** Of a renamed file. */
  oldPath?: string;
  /** The index has the file as it is now. */
  isStaged?: boolean;
  /** Git leaves its folder at the old version when a merge or a switch brings a new one. That is no change of anybody. */
  isSubmodule?: boolean;
}

export interface CheckoutStatus {
  /** Null while no branch is checked out. */
  branch: string | null;
  /** Null before the first commit. */
  commitHash: string | null;
  upstream: string | null;
  /** Null where the upstream branch or the own one has no commit yet. */
  distance: { ahead: number; behind: number } | null;
  operation: GitOperation | null;
  files: ChangedFile[];
  /** A commit has these only by their names. */
  submodules: ChangedFile[];
}

export const statusArgs = [
  "--no-optional-locks",
  "status",
  "--porcelain=v2",
  "--branch",
  "--ahead-behind",
  "--untracked-files=all",
  "--find-renames",
  // Git would go by the settings in there.
  "--ignore-submodules=dirty",
  "-z",
];

/** Reads what git prints for `statusArgs`. Submodules stand among the files. */
export function parseStatus(
  output: string,
  operation: GitOperation | null,
): Omit<CheckoutStatus, "submodules"> {
  const headers = new Map<string, string>();
  /** By their paths. What was taken out of git alone comes again as a new file, and that is how it lies in the folder. */
  const files = new Map<string, ChangedFile>();
  const add = (file: ChangedFile) => files.set(file.path, file);
  const entries = output.split("\0")[Symbol.iterator]();
  for (const entry of entries) {
    const fields = entry.split(" ");
    const [kind = "", code = ""] = fields;
    // In front of its path an entry has so many fields.
    const path = (count: number) => fields.slice(count).join(" ");
    const status = code.replaceAll(".", "");
    const isSubmodule = fields[2]?.startsWith("S") || undefined;
    const isStaged = code.endsWith(".");
    // Git begins no merge while the index has changes.
    const isMerged = (operation === "merge" && !code.startsWith(".")) || undefined;
    const indexedId = version("", fields[7])?.id ?? null;
    const change = { status, isStaged, isMerged, isSubmodule, indexedId };
    if (kind === "#") headers.set(code, path(2));
    else if (kind === "?") {
      // Git names no folder but that of another repository, as a switch to a branch without a submodule leaves it.
      const isSubmodule = entry.endsWith("/") || undefined;
      add({ status: "??", path: path(1).replace(/\/$/, ""), isSubmodule });
    } else if (kind === "1") add({ ...change, path: path(8) });
    else if (kind === "2") {
      const oldPath = entries.next().value;
      add({ ...change, path: path(9), oldPath: code.includes("C") ? undefined : oldPath });
    } else if (kind === "u") {
      const versions = {
        ours: version(fields[4], fields[8]),
        theirs: version(fields[5], fields[9]),
      };
      add({ status, path: path(10), versions, conflictMarkerCount: 1 });
    }
  }
  const known = (name: string, none: string) => {
    const value = headers.get(name);
    return value && value !== none ? value : null;
  };
  const distance = headers.get("branch.ab")?.match(/^\+(\d+) -(\d+)$/);
  return {
    branch: known("branch.head", "(detached)"),
    commitHash: known("branch.oid", "(initial)"),
    upstream: known("branch.upstream", ""),
    distance: distance ? { ahead: Number(distance[1]), behind: Number(distance[2]) } : null,
    operation,
    files: [...files.values()],
  };
}

/** Git writes zeros where there is none. */
function version(mode = "", id = ""): FileVersion | null {
  return /^0*$/.test(id) ? null : { mode, id };
}
