import { constants, existsSync } from "node:fs";
import { copyFile, rename, rm } from "node:fs/promises";
import { join, relative, resolve } from "node:path";
import type { ProcessResult } from "#shared/device/run-process.ts";
import { Refusal } from "../../refusal.ts";
import type { ChangedFile, CheckoutStatus } from "./checkout-status.ts";
import { gitFolderOf } from "./git-folder.ts";
import { atWorkText, expectSuccess } from "./git-refusal.ts";
import type { GitOptions, RunGit } from "./run-git.ts";

/** What the index has otherwise than the last commit. */
interface StagedChange {
  path: string;
  /** As `update-index --index-info` reads it. */
  entry: string;
  isSubmodule: boolean;
  /** Of what the last commit has too. */
  isNewVersion: boolean;
}

const submoduleMode = "160000";

/** While git has one of these, it takes no part of the changes. */
const signsOfWholes = ["MERGE_HEAD", "CHERRY_PICK_HEAD"];

/** Commits changes of a checkout as they lie in the folder. */
export class Commits {
  constructor(
    private readonly folder: string,
    private readonly run: RunGit,
  ) {}

  /** What has changed at these paths, and in these folders but for their submodules. */
  async find(names: readonly string[], status: CheckoutStatus): Promise<ChangedFile[]> {
    const { files, submodules } = status;
    const changed = new Map<string, ChangedFile>();
    for (const file of files) if (file.oldPath) changed.set(file.oldPath, file);
    for (const file of [...submodules, ...files]) changed.set(file.path, file);
    const found = new Set<ChangedFile>();
    const unchanged: string[] = [];
    for (const name of names) {
      const path = relative(this.folder, resolve(this.folder, name));
      const file = changed.get(path);
      if (file) found.add(file);
      // One of a file's name may have taken its place.
      const isFolder = !file || name.endsWith("/");
      const inside = isFolder ? files.filter((one) => one.path.startsWith(path && `${path}/`)) : [];
      for (const one of inside) found.add(one);
      if (!file && inside.length === 0) unchanged.push(name);
    }
    // Git tells which it doesn't know, and which it ignores.
    if (unchanged.length > 0) await this.add("--dry-run", unchanged);
    return [...found];
  }

  /** Puts changes into the index. */
  async stage(changes: readonly ChangedFile[], options?: GitOptions): Promise<void> {
    const gone: string[] = [];
    const rest: string[] = [];
    for (const { conflictMarkerCount, isStaged, oldPath, path, status } of changes) {
      if (isStaged) continue;
      // A folder may have taken the place of the file, and `add` would take all that is in there.
      const isGone = status.endsWith("D") && conflictMarkerCount === undefined;
      (isGone ? gone : rest).push(path);
      if (oldPath) gone.push(oldPath);
    }
    await this.refuseLargeFiles(rest);
    if (gone.length > 0) {
      const args = ["update-index", "--force-remove", "-z", "--stdin"];
      await this.git(args, { ...options, input: gone.join("\0") });
    }
    if (rest.length > 0) await this.add("--all", rest, options);
  }

  /** The index keeps whatever else it has. When this fails, it is again as it was. */
  async make(message: string, changes: readonly ChangedFile[], status: CheckoutStatus) {
    // A merge brings what it wants, and what was taken out may stay on the disk.
    const added = changes.filter((file) => file.isStaged && !file.isMerged && file.indexedId);
    await this.refuseLargeFiles(added.map(({ path }) => path));
    const gitFolder = gitFolderOf(this.folder);
    const index = join(gitFolder, "index");
    const [lock, draft] = [`${index}.lock`, `${index}.draft`];
    const inDraft = { env: { GIT_INDEX_FILE: draft } };
    await this.lockIndex(index, lock);
    try {
      await copyFile(index, draft);
      await this.stage(changes, inDraft);
      // Before the commit: if the machine stopped in between, its new files would pass for taken out.
      await rename(draft, index);
      await copyFile(index, draft);
      const staged = await this.stagedChanges();
      const chosen = chosenOf(staged, changes);
      const isWhole = signsOfWholes.some((sign) => existsSync(join(gitFolder, sign)));
      const isPart = chosen.length < staged.length && !isWhole;
      if (isWhole) refusePart(staged, chosen, status);
      else if (chosen.length === 0) {
        // What was staged and then undone in the folder would else be listed for ever.
        await rm(lock, { force: true });
        throw new Refusal(409, "nothing to commit");
      }
      if (isPart) await this.reduce(chosen, status, inDraft);
      const result = await this.run(["-c", "gc.auto=0", "commit", "-m", message], inDraft);
      // The draft knows the folders of the commit too, which saves git much work.
      if (result.exitCode === 0 && !isPart) await rename(draft, index);
      // One that was ended may have been made all the same.
      if (result.exitCode === 0 || result.exitCode === 124) await rm(lock, { force: true });
      expectSuccess(result);
    } catch (error) {
      await rename(lock, index).catch(() => {});
      throw error;
    } finally {
      await rm(draft, { force: true });
    }
    // The commit would have tidied up by the draft, without what only the index has.
    await this.run(["gc", "--auto", "--quiet"]);
  }

  /** Keeps others away from the index, by git's own lock. What it holds is the index as it is now. */
  private async lockIndex(index: string, lock: string) {
    // Meets the locks of others, and makes the index of a new repository.
    await this.git(["update-index", "--force-write-index"]);
    await copyFile(index, lock, constants.COPYFILE_EXCL).catch((error) => {
      throw error.code === "EEXIST" ? new Refusal(409, atWorkText) : error;
    });
  }

  private async stagedChanges(): Promise<StagedChange[]> {
    const options = ["--raw", "--no-abbrev", "--no-renames", "--ignore-submodules=none", "-z"];
    const { stdout } = await this.git(["diff", "--cached", ...options]);
    const entries = stdout.matchAll(/:(\d+) (\d+) \w+ (\w+) (\w)\0([^\0]+)\0/g);
    return [...entries].map(([, oldMode, mode, id, kind, path = ""]) => ({
      path,
      entry: `${mode} ${id}\t${path}`,
      isSubmodule: [oldMode, mode].includes(submoduleMode),
      isNewVersion: kind === "M",
    }));
  }

  /** Leaves the last commit with these changes in an index. */
  private async reduce(
    changes: readonly StagedChange[],
    { commitHash }: CheckoutStatus,
    options: GitOptions,
  ) {
    await this.git(["read-tree", ...(commitHash ? ["--reset", "HEAD"] : ["--empty"])], options);
    const input = changes.map(({ entry }) => entry).join("\0");
    await this.git(["update-index", "-z", "--index-info"], { ...options, input });
  }

  private async add(option: string, paths: readonly string[], options?: GitOptions) {
    // No name can be taken for anything else there, and there may be any number.
    const args = ["add", option, "--pathspec-from-file=-", "--pathspec-file-nul"];
    await this.git(args, { ...options, input: paths.join("\0") });
  }

  /** The whole files would land in the history of a repository that has only their names there. */
  private async refuseLargeFiles(paths: readonly string[]) {
    if (paths.length === 0) return;
    const input = paths.join("\0");
    const { stdout } = await this.git(["check-attr", "--stdin", "-z", "filter"], { input });
    const entries = stdout.matchAll(/([^\0]+)\0filter\0lfs\0/g);
    const large = [...entries].flatMap(([, path = ""]) =>
      existsSync(join(this.folder, path)) ? path : [],
    );
    if (large.length === 0) return;
    const names = large.join(", ");
    throw new Refusal(409, `Git LFS is not supported, so these files can't be committed: ${names}`);
  }

  private async git(args: readonly string[], options?: GitOptions): Promise<ProcessResult> {
    return expectSuccess(await this.run(args, options));
  }
}

/** A submodule comes or goes with the file that lists them all. A new version may be an old one that a switch has left. */
function chosenOf(
  staged: readonly StagedChange[],
  changes: readonly ChangedFile[],
): StagedChange[] {
  const paths = new Set(changes.flatMap(({ oldPath, path }) => (oldPath ? [oldPath, path] : path)));
  const hasList = paths.has(".gitmodules") && staged.some(({ path }) => path === ".gitmodules");
  return staged.filter(
    ({ isNewVersion, isSubmodule, path }) =>
      paths.has(path) || (hasList && isSubmodule && !isNewVersion),
  );
}

function refusePart(
  staged: readonly StagedChange[],
  chosen: readonly StagedChange[],
  { operation }: CheckoutStatus,
) {
  const isChosen = new Set(chosen);
  const rest = staged.filter((change) => !change.isSubmodule && !isChosen.has(change));
  if (rest.length === 0) return;
  const names = rest.map(({ path }) => path).join(", ");
  throw new Refusal(409, `A ${operation} can only be committed whole. Left out: ${names}.`);
}
