import { existsSync } from "node:fs";
import { mkdir, rm, symlink } from "node:fs/promises";
import { join } from "node:path";
import { type ProcessResult, runProcess } from "#shared/device/run-process.ts";
import type { GitOperation } from "#shared/types/changed-files.ts";
import { Refusal } from "../../refusal.ts";
import {
  type ChangedFile,
  type CheckoutStatus,
  parseStatus,
  type Side,
  statusArgs,
} from "./checkout-status.ts";
import { Commits } from "./commits.ts";
import { type Conflict, Conflicts, type Solution } from "./conflicts.ts";
import { gitFolderOf } from "./git-folder.ts";
import { atWorkText, expectSuccess, textOf } from "./git-refusal.ts";
import {
  type GitCredential,
  type GitOptions,
  type RunGit,
  runGit,
  transferTimeoutMs,
} from "./run-git.ts";
import { removeStaleLocks } from "./stale-locks.ts";

export interface Author {
  name: string;
  email: string;
}

export interface PullResult {
  kind: "merged" | "up-to-date" | "conflicts";
  output: string;
  conflicts?: ChangedFile[];
}

/** Where the branch that is checked out goes, and under which name. */
interface PushTarget {
  remote: string;
  refs: string;
}

/** A large repository takes its time. */
const timeoutMs = 600_000;

/** Git keeps these in its own folder until the operation has ended. A rebase also merges, and picks commits. */
const signsOfOperations: [sign: string, operation: GitOperation][] = [
  ["rebase-merge", "rebase"],
  ["rebase-apply/rebasing", "rebase"],
  ["MERGE_HEAD", "merge"],
  ["CHERRY_PICK_HEAD", "cherry-pick"],
  ["REVERT_HEAD", "revert"],
];

/** The working copy of a repository. What git refuses is refused with git's own words. */
export class Checkout {
  private readonly commits: Commits;
  private readonly conflicts: Conflicts;

  constructor(
    readonly folder: string,
    private readonly access: { author: Author; credential?: GitCredential; signal: AbortSignal },
  ) {
    const run: RunGit = (args, options) => this.run(args, options);
    this.commits = new Commits(folder, run);
    this.conflicts = new Conflicts(folder, run);
  }

  async status(): Promise<CheckoutStatus> {
    const status = await this.changes();
    await this.conflicts.countLeft(status.files.filter(isUnmerged));
    if (status.branch) status.distance ??= await this.distanceWithoutBase(status);
    return status;
  }

  async fetch(): Promise<void> {
    const options = { credential: this.access.credential, timeoutMs: transferTimeoutMs };
    await this.git(["fetch", "--prune", "--no-recurse-submodules"], options);
  }

  /** Merges what the last fetch has brought. */
  async merge(): Promise<PullResult> {
    const wasMerging = this.operation() === "merge";
    // Git writes the name into the conflict markers as it is given.
    const upstream = (await this.git(["rev-parse", "--abbrev-ref", "@{upstream}"])).stdout.trim();
    await this.refuseToOverwrite(upstream);
    const options = ["--no-edit", "--ff", "--no-squash", "--no-autostash"];
    const result = await this.run(["merge", ...options, upstream]);
    const output = textOf(result);
    if (result.exitCode !== 0) {
      if (wasMerging || this.operation() !== "merge") throw new Refusal(409, output);
      const { files } = await this.status();
      return { kind: "conflicts", output, conflicts: files.filter(isConflicted) };
    }
    return { kind: /^Already up.to.date/m.test(output) ? "up-to-date" : "merged", output };
  }

  /** Settles what is pushed, so that a later change of the checkout need not wait for the remote. */
  async preparePush(): Promise<() => Promise<void>> {
    const target = await this.pushTarget();
    return () => this.push(target);
  }

  /** Answers false where the branch goes to another repository than the one at this address, or to that and others. */
  async pushTo(address: string): Promise<boolean> {
    const target = await this.pushTarget();
    if (!target) return false;
    const { stdout } = await this.git(["remote", "get-url", "--push", "--all", target.remote]);
    if (stdout.trim() !== address) return false;
    await this.push(target);
    return true;
  }

  private async push(target: PushTarget | null): Promise<void> {
    // A new branch gets its upstream by this. Without a branch or a remote git tells what is missing.
    const places = target ? ["--set-upstream", "--", target.remote, target.refs] : [];
    const options = { credential: this.access.credential, timeoutMs: transferTimeoutMs };
    await this.git(["push", "--no-follow-tags", ...places], options);
  }

  /** A colleague may have pushed a branch of the same name. */
  async followRemoteBranch(): Promise<void> {
    const { branch, upstream } = await this.changes();
    const remote = branch && !upstream && (await this.mainRemote());
    if (remote) await this.git(["branch", `--set-upstream-to=${remote}/${branch}`]);
  }

  /** What has changed at these paths, or all but the submodules, as it lies in the folder. */
  async commit(message: string, wanted?: readonly string[]): Promise<void> {
    const status = await this.changes();
    const chosen = wanted ? await this.commits.find(wanted, status) : status.files;
    await this.refuseConflicts(chosen);
    await this.commits.make(message, chosen, status);
  }

  /** Without what git ignores, but for the packages that are installed beside the files. */
  async export(commit: string, folder: string): Promise<void> {
    const { signal } = this.access;
    const archive = `${folder}.tar`;
    await mkdir(folder, { recursive: true });
    try {
      await this.git([
        "archive",
        "--format=tar",
        `--output=${archive}`,
        "--end-of-options",
        commit,
      ]);
      const options = { cwd: folder, env: process.env, timeoutMs, signal };
      const result = await runProcess("tar", ["-xf", archive], options);
      if (result.exitCode !== 0) throw new Refusal(409, textOf(result));
    } finally {
      await rm(archive, { force: true });
    }
    const [packages, place] = [this.folder, folder].map((parent) => join(parent, "node_modules"));
    if (packages && place && existsSync(packages) && !existsSync(place)) {
      await symlink(packages, place);
    }
  }

  /** Ends a merge whose conflicts are solved. */
  async commitMerge(): Promise<void> {
    const { files, operation } = await this.changes();
    await this.refuseConflicts(files);
    // Somebody may have worked on these since, also where the merge or a chosen side was right.
    const merged = files.filter((file) => isConflicted(file) || file.isMerged);
    await this.commits.stage(merged);
    // A terminal may have begun something else. To go on with a rebase could run programs that its list names.
    if (operation === "rebase") {
      const command = "git rebase --continue";
      throw new Refusal(409, `The conflicts are solved. To go on, run "${command}" in a terminal.`);
    }
    // The files of a cherry-pick are ordinary changes now.
    if (operation !== "merge")
      throw new Refusal(409, "There is no merge to commit. Commit the changes instead.");
    await this.git(["commit", "--no-edit", "--cleanup=strip"]);
  }

  /**
   * Solves a conflict, also one that was solved otherwise before. Answers "edited" instead when a version would
   * replace what somebody has made of the file, unless that is wanted.
   */
  async solve(
    path: string,
    solution: Solution,
    { replacesEdits = false } = {},
  ): Promise<"solved" | "edited"> {
    const conflict = await this.conflictAt(path);
    if (solution === "file")
      await this.commits.stage([{ path, status: "UU", conflictMarkerCount: 0 }]);
    else {
      if (!replacesEdits && (await this.conflicts.isEdited(conflict))) return "edited";
      expectSuccess(await this.conflicts.choose(conflict, solution));
    }
    return "solved";
  }

  /** One side of a conflict; null where it has deleted the file. */
  async version(path: string, side: Side): Promise<Buffer | null> {
    return this.conflicts.version(await this.conflictAt(path), side);
  }

  /**
   * Also a rebase, a cherry-pick or a revert. What was made of the conflicts goes with it. Answers the name of the
   * stash that a rebase may leave.
   */
  async abortMerge(): Promise<string | null> {
    const operation = this.operation() ?? "merge";
    if (operation === "rebase") return this.abortRebase();
    if (operation === "merge") {
      await this.refuseToDropEdits();
      await this.conflicts.restoreSolved();
    }
    await this.git([operation, "--abort"]);
    return null;
  }

  /** Git keeps what somebody has made of the merged files, and with them the merge. */
  private async refuseToDropEdits() {
    const { files } = await this.changes();
    const edited = files.filter(
      (file) =>
        file.isMerged && !file.isStaged && !isConflicted(file) && !file.status.endsWith("D"),
    );
    if (edited.length > 0) {
      const names = edited.map(({ path }) => path).join(", ");
      const advice = "Commit the merge, or ask Tovane to discard the changes.";
      throw new Refusal(409, `These files were changed since the merge: ${names}. ${advice}`);
    }
    // It would also keep those that were only written anew.
    await this.run(["update-index", "-q", "--refresh"]);
  }

  /** Git takes all changes along that are in no commit, also those beside the rebase. So they stay as a stash. */
  private async abortRebase(): Promise<string | null> {
    // Conflicts can't be stashed.
    await this.git(["add", "--update"]);
    const { stdout } = await this.git(["stash", "create"]);
    const stash = stdout.trim();
    const message = "Not committed when the rebase was aborted";
    if (stash) await this.git(["stash", "store", "--message", message, stash]);
    await this.git(["rebase", "--abort"]);
    return stash ? message : null;
  }

  /** Also to a branch that only the remote has. What is checked out now may get a branch of its own before. */
  async switchTo(branch: string, newBranch?: string): Promise<void> {
    // These mean the branch before this one.
    if (branch === "-" || branch.includes("@{")) {
      throw new Refusal(409, `fatal: invalid reference: ${branch}`);
    }
    // To list the changes that come along, git would go by the settings in submodules.
    const quietly = ["switch", "--quiet"];
    if (newBranch) await this.git([...quietly, "--create", newBranch]);
    const options = ["--guess", "--no-recurse-submodules", "--no-overwrite-ignore"];
    await this.git([...quietly, ...options, "--end-of-options", branch]);
  }

  /** The conflicts stand first among the files, also those that are solved. How much of them is left is not counted. */
  private async changes(): Promise<CheckoutStatus> {
    const { stdout } = await this.git(statusArgs);
    const operation = this.operation();
    const status = parseStatus(stdout, operation);
    const { branch, upstream } = status;
    // Each look asks this, so the usual name takes no process.
    const isOther = branch && upstream && upstream.replace(/^[^/]*\//, "") !== branch;
    if (isOther && !(await this.upstreamOf(`refs/heads/${branch}`))) {
      status.upstream = null;
      status.distance = null;
    }
    const open = status.files.filter(isConflicted);
    const solved = operation === "merge" ? await this.conflicts.solved(status.files) : [];
    const listed = new Set([...open, ...solved].map(({ path }) => path));
    const rest = status.files.filter(({ path }) => !listed.has(path));
    const files = [...open, ...solved, ...rest.filter(({ isSubmodule }) => !isSubmodule)];
    return { ...status, files, submodules: rest.filter(({ isSubmodule }) => isSubmodule) };
  }

  /** Git itself looks after untracked files, but a merge takes the place of those that are ignored, such as ".env". */
  private async refuseToOverwrite(upstream: string) {
    const args = ["diff", "--name-only", "--no-renames", "--diff-filter=d", "-z"];
    // Without a common commit there will be no merge either.
    const brought = namesIn((await this.run([...args, `HEAD...${upstream}`, "--"])).stdout);
    if (brought.length === 0) return;
    const [files, folders] = [new Set(brought), new Set(brought.flatMap(foldersOf))];
    // Installed packages are many, and seldom among these.
    const places = new Set(brought.map((path) => path.replace(/\/.*/s, "")));
    const ignored = ["ls-files", "--others", "--ignored", "--exclude-standard", "-z", "--"];
    const inTheWay = namesIn((await this.git([...ignored, ...places])).stdout).filter(
      (path) => folders.has(path) || [path, ...foldersOf(path)].some((place) => files.has(place)),
    );
    if (inTheWay.length === 0) return;
    const lines = inTheWay.map((path) => `\n\t${path}`).join("");
    // As git puts it for the others.
    const refusal =
      "error: The following untracked working tree files would be overwritten by merge:";
    throw new Refusal(409, refusal + lines);
  }

  private async refuseConflicts(files: readonly ChangedFile[]) {
    const unmerged = files.filter(isUnmerged);
    await this.conflicts.countLeft(unmerged);
    const open = unmerged.filter(({ conflictMarkerCount }) => conflictMarkerCount);
    if (open.length === 0) return;
    const names = open.map(({ path }) => path).join(", ");
    throw new Refusal(409, `There are still conflicts in ${names}.`);
  }

  /** Each look at the changes asks this, so it takes no process. */
  private operation(): GitOperation | null {
    const folder = gitFolderOf(this.folder);
    return signsOfOperations.find(([sign]) => existsSync(join(folder, sign)))?.[1] ?? null;
  }

  private async conflictAt(path: string): Promise<Conflict> {
    const operation = this.operation();
    const conflict = await this.conflicts.find(path, { alsoSolved: operation === "merge" });
    if (!conflict) throw new Refusal(409, `There is no conflict in ${path}.`);
    if (operation !== "rebase") return conflict;
    // It puts one's own commits on those of others, so git calls the others "ours".
    const { ours, theirs } = conflict.versions;
    return { path, versions: { ours: theirs, theirs: ours } };
  }

  /**
   * Where a branch is pushed to. Git makes "origin/main" the upstream of one that begins there, but only a pull goes by
   * that: nothing of it shall land on everybody's branch. Whoever wants that has git's own setting.
   */
  private async upstreamOf(branch: string): Promise<{ remote: string; ref: string } | null> {
    const format = "--format=%(upstream:remotename) %(upstream:remoteref)";
    const { stdout } = await this.git(["for-each-ref", format, branch]);
    const [remote = "", ref = ""] = stdout.trim().split(" ");
    if (ref === branch) return { remote, ref };
    const setting = ref && (await this.run(["config", "push.default"])).stdout.trim();
    // The second is its older name.
    return setting === "upstream" || setting === "tracking" ? { remote, ref } : null;
  }

  private async pushTarget(): Promise<PushTarget | null> {
    const branch = (await this.run(["symbolic-ref", "--quiet", "HEAD"])).stdout.trim();
    const upstream = branch && (await this.upstreamOf(branch));
    const { remote, ref } = upstream || { remote: await this.mainRemote(), ref: branch };
    return ref && remote ? { remote, refs: `${branch}:${ref}` } : null;
  }

  /** Where a new branch goes. */
  private async mainRemote(): Promise<string | null> {
    const names = (await this.run(["remote"])).stdout.split("\n");
    return names.includes("origin") ? "origin" : names[0] || null;
  }

  /** A new branch is not at the remote yet, and an empty repository gets its first commits or has got them. */
  private async distanceWithoutBase({ commitHash, upstream }: CheckoutStatus) {
    if (!upstream && !(commitHash && (await this.mainRemote()))) return null;
    const count = async (...range: string[]) => {
      const { stdout } = await this.run(["rev-list", "--count", ...range, "--"]);
      return Number(stdout) || 0;
    };
    return commitHash
      ? { ahead: await count("HEAD", "--not", "--remotes"), behind: 0 }
      : { ahead: 0, behind: await count("@{upstream}") };
  }

  private async git(args: readonly string[], options?: GitOptions): Promise<ProcessResult> {
    return expectSuccess(await this.run(args, options));
  }

  private async run(args: readonly string[], options?: GitOptions): Promise<ProcessResult> {
    const { author, signal } = this.access;
    const env = {
      GIT_AUTHOR_NAME: author.name,
      GIT_AUTHOR_EMAIL: author.email,
      GIT_COMMITTER_NAME: author.name,
      GIT_COMMITTER_EMAIL: author.email,
    };
    const all = { signal, timeoutMs, ...options, env: { ...env, ...options?.env } };
    const start = () => runGit(this.folder, args, all);
    const result = await start();
    if (!isLocked(result)) return result;
    // Nothing has happened yet. One that was killed may have left its lock.
    await removeStaleLocks(this.folder);
    const next = await start();
    return isLocked(next) ? { ...next, stderr: atWorkText } : next;
  }
}

/** Also once it is solved, until the merge ends. */
function isConflicted({ conflictMarkerCount }: ChangedFile): boolean {
  return conflictMarkerCount !== undefined;
}

/** Git holds both versions, and commits neither. */
function isUnmerged(file: ChangedFile): boolean {
  return isConflicted(file) && file.indexedId === undefined;
}

function namesIn(output: string): string[] {
  return output.split("\0").filter(Boolean);
}

/** All that a path leads through. */
function foldersOf(path: string): string[] {
  return [...path.matchAll(/\//g)].map(({ index }) => path.slice(0, index));
}

function isLocked({ exitCode, stderr }: ProcessResult): boolean {
  return exitCode !== 0 && /Unable to create '.*\.lock': File exists/.test(stderr);
}
