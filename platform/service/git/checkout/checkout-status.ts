import { createReadStream } from "node:fs";
import { entryAt } from "../../files/disk-paths.ts";

export interface ChangedFile {
  /** The two letters of git's short status, without blanks: "M", "??", "UU". */
  status: string;
  path: string;
  /** Only of a file that a merge could not put together; 0 once somebody has solved it. */
  conflictMarkerCount?: number;
  /** Of a renamed file. */
  oldPath?: string;
  /** The index has the file as it is now. */
  isStaged?: boolean;
}

export interface CheckoutStatus {
  /** Null while no branch is checked out. */
  branch: string | null;
  /** Null before the first commit. */
  commitHash: string | null;
  upstream: string | null;
  /** Null where the upstream branch or the own one has no commit yet. */
  distance: { ahead: number; behind: number } | null;
  files: ChangedFile[];
}

export const statusArgs = [
  "--no-optional-locks",
  "status",
  "--porcelain=v2",
  "--branch",
  "--ahead-behind",
  "--untracked-files=normal",
  "--find-renames",
  // Git would go by the settings in there.
  "--ignore-submodules=dirty",
  "-z",
];

/** Reads what git prints for `statusArgs`. */
export function parseStatus(output: string): CheckoutStatus {
  const headers = new Map<string, string>();
  const files: ChangedFile[] = [];
  const entries = output.split("\0")[Symbol.iterator]();
  for (const entry of entries) {
    const [kind = "", code = ""] = entry.split(" ", 2);
    // In front of its path an entry has so many fields.
    const path = (fields: number) => entry.split(" ").slice(fields).join(" ");
    const status = code.replaceAll(".", "");
    const isStaged = code.endsWith(".");
    if (kind === "#") headers.set(code, path(2));
    else if (kind === "?") files.push({ status: "??", path: path(1) });
    else if (kind === "1") files.push({ status, path: path(8), isStaged });
    else if (kind === "2") {
      files.push({ status, path: path(9), isStaged, oldPath: entries.next().value });
    } else if (kind === "u") files.push({ status, path: path(10), conflictMarkerCount: 0 });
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
    files,
  };
}

/** How many lines of a file begin or end a conflict. The one between its sides may as well underline a heading. */
export async function countConflictMarkers(file: string): Promise<number> {
  if (!entryAt(file)?.isFile()) return 0;
  let count = 0;
  // A marker with the ends of its line is longer, so none is counted twice.
  let rest = "\n";
  const look = (chunk: string) => {
    const text = rest + chunk;
    count += text.match(/\n(?:<{7}|>{7})(?=[ \r\n])/g)?.length ?? 0;
    rest = text.slice(-8);
  };
  for await (const chunk of createReadStream(file, "latin1")) look(chunk);
  look("\n");
  return count;
}
