import type { ChangedFile } from "../../../types/changed-files.ts";
import type { GitBranch } from "./branch-picker-state.ts";
import type { GitCommit } from "./commit-dialog-props.ts";

/** Parts the fields of a commit. A subject can't have it by accident. */
const fieldEnd = "\x1f";

export const statusArgs = [
  "status",
  "--porcelain",
  "--untracked-files=all",
  // After a merge or a switch each looks changed, since its folder stays at the old version.
  "--ignore-submodules=all",
  "-z",
];

/** Each entry is "XY path"; that of a renamed or copied file is followed by its old path. */
export function parseStatus(output: string): ChangedFile[] {
  /** By their paths. What was taken out of git alone comes again as a new file, and that is how it lies in the folder. */
  const files = new Map<string, ChangedFile>();
  const entries = output.split("\0").values();
  for (const entry of entries) {
    const status = entry.slice(0, 2).trim();
    const path = entry.slice(3);
    // Git names no folder but that of another repository, as a switch to a branch without a submodule leaves it.
    if (!status || path.endsWith("/")) continue;
    files.set(path, { status, path });
    if (/[RC]/.test(status)) entries.next();
  }
  return [...files.values()];
}

export const branchArgs = [
  "for-each-ref",
  "--format=%(HEAD)%(refname)",
  "refs/heads/",
  "refs/remotes/",
];

/** Whole names, and each once: most branches are here and at the remote. */
export function parseBranches(output: string): GitBranch[] {
  const branches = new Map<string, GitBranch>();
  for (const line of output.split(/\r?\n/)) {
    const [, mark, name] = line.match(/^(.)refs\/(?:heads|remotes\/[^/]+)\/(.+)$/) ?? [];
    const isRemoteHead = name === "HEAD" && line.includes("refs/remotes/");
    if (!name || isRemoteHead || branches.has(name)) continue;
    branches.set(name, { name, current: mark === "*" });
  }
  return [...branches.values()];
}

export const historyArgs = ["log", "--pretty=format:%H%x1f%h%x1f%an%x1f%at%x1f%s", "-n", "50"];

export function parseHistory(output: string): GitCommit[] {
  const lines = output.split(/\r?\n/).filter(Boolean);
  return lines.map((line) => {
    const [sha, shortSha, author, seconds, subject] = line.split(fieldEnd);
    if (!sha || !shortSha || !author || !seconds || subject === undefined) {
      throw new Error("git history returned malformed output");
    }
    const timestamp = Number(seconds) * 1000;
    if (!Number.isFinite(timestamp)) throw new Error("git history returned invalid timestamp");
    return { sha, shortSha, author, timestamp, subject };
  });
}
