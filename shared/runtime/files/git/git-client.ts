import { msg, t } from "@lingui/core/macro";
import { translate } from "../../../locale/i18n.ts";
import type { ChangedFile } from "../../../types/changed-files.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { type ExecResult, isTruncatedExecOutput } from "../../computers/computer-store.ts";
import type { GitApi } from "../../ground/api/git-api.ts";
import type { GitCacheKind } from "../drive/cache/git-result-cache.ts";
import type { GitBranch } from "./branch-picker-state.ts";
import type { GitCommit, GitDiff } from "./commit-dialog-props.ts";
import { type GitCommands, gitCommandsFor } from "./git-commands.ts";
import {
  branchArgs,
  historyArgs,
  parseBranches,
  parseHistory,
  parseStatus,
  statusArgs,
} from "./git-output.ts";

const gitLimitMs = 30_000;
const fileLimitMs = 5000;

const diffArgs = ["diff", "--ignore-cr-at-eol", "--no-ext-diff", "--no-color"];

const emptyResult: ExecResult = { stdout: "", stderr: "", exitCode: 0 };
const newFile = msg`(new file — no content preview)`;

/** Where a repository is checked out. */
interface GitTarget {
  computerId: string;
  checkoutPath: string;
  commands: GitCommands;
  /** Changes with whatever the service tells of the repository. */
  state: string;
}

interface ReadOptions {
  /** Asks the computer, whatever is cached. */
  force?: boolean;
}

/**
 * Reads repositories by running git on the computers that have them. What it has read is cached for as
 * long as the repository's row stays the same. What changes a repository goes to the service instead.
 */
export class GitClient {
  constructor(
    private readonly runtime: AppRuntime,
    private readonly api: Pick<GitApi, "gitStatus">,
  ) {}

  listFiles(itemId: string, options?: ReadOptions): Promise<ChangedFile[]> {
    return this.read(itemId, "files", "", options, [], async (target) => {
      const status = await this.git(target, statusArgs);
      if (!isTruncatedExecOutput(status)) return parseStatus(status.stdout);
      // A computer cuts a long list. The service has all of it.
      const spaceId = this.runtime.space.currentSpaceId ?? "";
      return (await this.api.gitStatus(spaceId, itemId)).files;
    });
  }

  listBranches(itemId: string, options?: ReadOptions): Promise<GitBranch[]> {
    return this.read(itemId, "branches", "", options, [], async (target) =>
      parseBranches((await this.git(target, branchArgs)).stdout),
    );
  }

  /** The last commits, the newest first. */
  history(itemId: string, options?: ReadOptions): Promise<GitCommit[]> {
    return this.read(itemId, "history", "", options, [], (target) => this.log(target));
  }

  /** The last commits that no branch, tag or remote has. Git forgets them some time after the next switch. */
  async looseCommits(itemId: string): Promise<GitCommit[]> {
    const target = this.targetOf(itemId);
    return target ? this.log(target, "HEAD", "--not", "--branches", "--tags", "--remotes") : [];
  }

  diff(itemId: string, file: ChangedFile, options?: ReadOptions): Promise<GitDiff> {
    const none = { diff: "", content: "", truncated: false };
    return this.read(itemId, "diff", file.path, options, none, async (target) => {
      const [diff, text] = await Promise.all([
        this.diffOf(target, file),
        this.contentOf(target, file),
      ]);
      const link = linkIn(diff.stdout);
      if (link !== null) return { ...none, diff: diff.stdout, note: t`Link to ${link}` };
      const hasText = !/^Binary files /m.test(diff.stdout) && !isModeOnly(diff.stdout);
      return {
        diff: diff.stdout,
        content: hasText ? text.stdout.replaceAll(/\r\n?/g, "\n") : "",
        truncated: hasText && [diff, text].some(isTruncatedExecOutput),
      };
    });
  }

  /** What was read last, to fill the wait for a new reading. */
  async lastFiles(itemId: string): Promise<ChangedFile[] | null> {
    return this.runtime.drive.cache.git.readLast(itemId, "files", "");
  }

  async lastDiff(itemId: string, path: string): Promise<GitDiff | null> {
    return this.runtime.drive.cache.git.readLast(itemId, "diff", path);
  }

  /** The repository has changed, and its row may tell that later. */
  async distrust(itemId: string): Promise<void> {
    await this.runtime.drive.cache.git.invalidateKinds(itemId, ["branches", "history"]);
  }

  /** `fallback` is the answer for what is no repository. */
  private async read<Result>(
    itemId: string,
    kind: GitCacheKind,
    key: string,
    { force = false }: ReadOptions = {},
    fallback: Result,
    compute: (target: GitTarget) => Promise<Result>,
  ): Promise<Result> {
    const target = this.targetOf(itemId);
    if (!target) return fallback;
    const { git } = this.runtime.drive.cache;
    const known = force ? null : await git.read<Result>(itemId, kind, key, target.state);
    if (known) return known;
    const result = await compute(target);
    await git.write(itemId, kind, key, target.state, result);
    return result;
  }

  private async log(target: GitTarget, ...range: string[]): Promise<GitCommit[]> {
    const log = await this.run(target, [...historyArgs, ...range]);
    if (log.exitCode === 0) return parseHistory(log.stdout);
    // A new repository has none.
    const head = await this.run(target, ["rev-parse", "--verify", "--quiet", "HEAD"]);
    if (head.exitCode === 1) return [];
    throw new Error(`git history failed: ${log.stderr || log.stdout}`);
  }

  private async diffOf(target: GitTarget, { path, status }: ChangedFile): Promise<ExecResult> {
    if (status === "??") {
      const args = [...diffArgs, "--no-index", "--", "/dev/null", path];
      // Git ends with 1 where it has found a difference.
      const added = resultOf(await this.run(target, args), 1);
      const hasContent = /^(@@ |Binary files )/m.test(added.stdout);
      return { ...added, stdout: hasContent ? added.stdout : translate(newFile) };
    }
    const changed = await this.run(target, [...diffArgs, "HEAD", "--", path]);
    if (changed.exitCode === 0 && changed.stdout.trim()) return changed;
    // Also before the first commit, when there is no HEAD.
    const staged = await this.git(target, [...diffArgs, "--cached", "--", path]);
    return { ...staged, stdout: staged.stdout || t`(no diff available)` };
  }

  /** A diff can be read without the whole file. */
  private async contentOf(target: GitTarget, { path, status }: ChangedFile): Promise<ExecResult> {
    if (status.includes("D")) return emptyResult;
    const { checkoutPath, commands } = target;
    const command = commands.readFile(`${checkoutPath}/${path}`);
    return this.exec(target, command, fileLimitMs).catch(() => emptyResult);
  }

  private async git(target: GitTarget, args: readonly string[]): Promise<ExecResult> {
    return resultOf(await this.run(target, args));
  }

  private async run(target: GitTarget, args: readonly string[]): Promise<ExecResult> {
    const { checkoutPath, commands } = target;
    const result = await this.exec(target, commands.git(checkoutPath, args), gitLimitMs);
    // The shell says that, before git begins.
    const isGone = result.exitCode !== 0 && /(^|: )cd: |^Set-Location/.test(result.stderr);
    if (isGone) throw new Error(t`The folder of this repository is no longer on its computer.`);
    return result;
  }

  private async exec(target: GitTarget, command: string, timeout: number): Promise<ExecResult> {
    const { commands, computerId } = target;
    const { computer } = this.runtime;
    const result = await computer.exec(computerId, command, { timeout });
    // A computer takes all output for UTF-8.
    const isOtherText = result.stdout.includes("\ufffd") && !result.stdout.includes("\0");
    if (!isOtherText || !commands.asBase64 || isTruncatedExecOutput(result)) return result;
    const bytes = await computer.exec(computerId, commands.asBase64(command), { timeout });
    if (isTruncatedExecOutput(bytes)) return { ...result, stderr: bytes.stderr };
    const { decodeOutput } = await import("./decode-output.ts");
    return { ...result, stdout: decodeOutput(bytes.stdout) };
  }

  private targetOf(itemId: string): GitTarget | null {
    const { computerSettings, drive } = this.runtime;
    const row = drive.data.activeRawRows.find(({ id }) => id === itemId);
    const computerId = row?.checkout_computer_id || row?.computer_id;
    const checkoutPath = row?.checkout_path || row?.mount_path;
    if (!row || !computerId || !checkoutPath) return null;
    const platform = computerSettings.computerMap.get(String(computerId))?.platform ?? "linux";
    const { branch, commit_hash: commit, git_checked_at: checkedAt } = row;
    return {
      computerId: String(computerId),
      checkoutPath: String(checkoutPath),
      commands: gitCommandsFor(platform),
      state: `${branch ?? ""}:${commit ?? ""}:${checkedAt ?? 0}`,
    };
  }
}

/** Where a link leads that the diff brings; null for any other file. */
function linkIn(diff: string): string | null {
  const isLink = /^(new file mode|index \S+) 120000$/m.test(diff);
  return isLink ? (diff.match(/^\+(?!\+\+ )(.*)$/m)?.[1] ?? null) : null;
}

function isModeOnly(diff: string): boolean {
  return /^new mode /m.test(diff) && !/^@@ /m.test(diff);
}

/** Fails with git's own words when git has failed. */
function resultOf(result: ExecResult, highestExitCode = 0): ExecResult {
  const { exitCode, stderr, stdout } = result;
  const hasFailed = exitCode > highestExitCode || (exitCode !== 0 && !stdout && stderr);
  if (hasFailed) throw new Error(stderr.trim() || t`git ended with ${exitCode}`);
  return result;
}
