/*
 * Runs the client's commands with the real git and `/bin/sh` in a temporary repository, so
 * quoting, exit codes and output formats are put to the test together. `clientOf` replaces what
 * surrounds the client: the computer is a local shell, the cache keeps nothing, and the service
 * gives a recognizable answer. Tests prepare the repository with `git`, `write` and `commit`, then
 * read it through the client. The last test only inspects the text of a Windows command, without
 * running it.
 */
import { execFileSync, spawnSync } from "node:child_process";
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { testRuntime } from "../../testing.ts";
import { GitClient } from "./git-client.ts";
import { gitCommandsFor } from "./git-commands.ts";

let folder: string;
/** Its name would end a command that is put together carelessly. */
let checkout: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "git-client-"));
  checkout = join(folder, "it's; a $(checkout)");
  mkdirSync(checkout);
  // The branch is named here, as the default depends on the settings of the machine.
  git("init", "--quiet", "--initial-branch=main");
});
afterEach(() => rmSync(folder, { recursive: true }));

function git(...args: string[]): string {
  // Commits need an identity, which the machine may lack. The history test expects this name.
  const user = ["-c", "user.name=Ada", "-c", "user.email=ada@example.org"];
  return execFileSync("git", [...user, ...args], { cwd: checkout, encoding: "utf8" });
}

function write(name: string, text: string) {
  writeFileSync(join(checkout, name), text);
}

function commit(subject: string) {
  git("add", "--all");
  git("commit", "--quiet", "--message", subject);
}

/** Its computer is this one. The cache forgets all, but counts what it is given. */
function clientOf(row: object = { checkout_path: checkout }, maxBytes = 1_000_000) {
  const written: unknown[] = [];
  const exec = async (_: string, command: string) => {
    const { stdout, stderr, status } = spawnSync("/bin/sh", ["-c", command], { encoding: "utf8" });
    // Stands for a computer that cuts long output and says so in `stderr`, which is where the
    // client learns of it.
    const note = stdout.length > maxBytes ? `truncated after ${maxBytes} bytes` : "";
    return { stdout: stdout.slice(0, maxBytes), stderr: stderr + note, exitCode: status ?? 1 };
  };
  // `row` comes last and can override the computer. A given row also replaces the default one, so
  // it has a `checkout_path` only if it brings one.
  const activeRawRows = [{ id: "repo", checkout_computer_id: "here", ...row }];
  const cache = {
    git: { read: async () => null, write: async (...result: unknown[]) => written.push(result) },
  };
  // The computer is not in the empty map, so the client takes it for Linux and uses the POSIX
  // commands.
  const runtime = testRuntime({
    computer: { exec },
    computerSettings: { computerMap: new Map() },
    drive: { data: { activeRawRows }, cache } as never,
    space: { currentSpaceId: "home" },
  });
  const gitStatus = async (...[spaceId, itemId]: [string, string, object?]) => {
    // The path repeats the ids received, which shows that the service was asked, and for which
    // repository.
    const files = [{ status: "??", path: `all of ${spaceId} ${itemId}` }];
    return { ahead: 0, behind: 0, operation: null, files };
  };
  return { client: new GitClient(runtime, { gitStatus }), written };
}

test("changed files have their names as they are, a renamed one its new name", async () => {
  write("old.txt", "a text that is long enough to be found again\n");
  write("gone.txt", "");
  write("password.txt", "secret");
  commit("Begin");
  git("mv", "old.txt", "new name.txt");
  // Gone from the index but still on disk, the file is both deleted and untracked for git. The
  // list is to have it once, as untracked.
  git("rm", "--quiet", "--cached", "password.txt");
  rmSync(join(checkout, "gone.txt"));
  write("my notes é.txt", "");
  // A line break in a name would split the entry if the output were read by lines.
  write("a\nb", "");
  // A repository within the checkout is expected to be left out of the list.
  git("init", "--quiet", "submodule");

  const files = await clientOf().client.listFiles("repo");

  expect(files.sort((a, b) => a.path.localeCompare(b.path))).toEqual([
    { status: "??", path: "a\nb" },
    { status: "D", path: "gone.txt" },
    { status: "??", path: "my notes é.txt" },
    { status: "R", path: "new name.txt" },
    { status: "??", path: "password.txt" },
  ]);
});

test("a list that the computer cuts comes from the service", async () => {
  for (const name of ["a", "b", "c"]) write(name, "");
  const { client } = clientOf(undefined, 10);
  expect(await client.listFiles("repo")).toEqual([{ status: "??", path: "all of home repo" }]);
});

test("branches keep their whole names, and each is listed once", async () => {
  write("a", "");
  commit("Begin");
  git("branch", "feature/x");
  // Writing the refs directly gives the repository remote branches without a remote to fetch from.
  git("update-ref", "refs/remotes/origin/main", "HEAD");
  git("update-ref", "refs/remotes/origin/feature/y", "HEAD");
  // This is a mere alias of `origin/main` and must not become a branch called HEAD. `origin/main`
  // itself is dropped too, as there is a local `main`.
  git("symbolic-ref", "refs/remotes/origin/HEAD", "refs/remotes/origin/main");
  git("switch", "--quiet", "feature/x");

  expect(await clientOf().client.listBranches("repo")).toEqual([
    { name: "feature/x", current: true },
    { name: "main", current: false },
    { name: "feature/y", current: false },
  ]);
});

test("the history begins with the newest commit, and with none in a new repository", async () => {
  const { client } = clientOf();
  // Without a commit `git log` fails. The client then asks for HEAD, and exit code 1 tells it that
  // the repository is new, not broken.
  expect(await client.history("repo")).toEqual([]);
  write("a", "");
  commit("Begin");
  write("a", "1");
  commit("Go on");

  const history = await client.history("repo");

  expect(history.map(({ author, subject }) => [author, subject])).toEqual([
    ["Ada", "Go on"],
    ["Ada", "Begin"],
  ]);
  // Holds only for milliseconds; the seconds that git counts in would be decades off.
  expect(Math.abs(Date.now() - (history[0]?.timestamp ?? 0))).toBeLessThan(60_000);
});

test("a diff comes with the text of its file", async () => {
  const { client } = clientOf();
  // As a pattern, `[a]` would match the single letter "a", and an unquoted `$x` would be replaced
  // by the shell.
  write("[a] $x.txt", "one\r\ntwo\r\n");
  git("add", "--all");
  // There is no HEAD to compare with yet, so the diff comes from the second attempt, with
  // `--cached`.
  const added = await client.diff("repo", { path: "[a] $x.txt", status: "A" });
  expect(added.diff).toContain("+one");
  commit("Begin");
  write("[a] $x.txt", "one\r\n2\r\n");
  write("new", "fresh\n");

  const changed = await client.diff("repo", { path: "[a] $x.txt", status: "M" });
  expect(changed).toMatchObject({ content: "one\n2\n", truncated: false });
  expect(changed.diff).toContain("-two");
  // An untracked file is compared with `/dev/null`. Git ends with 1 because they differ, which
  // must not count as a failure.
  const fresh = await client.diff("repo", { path: "new", status: "??" });
  expect(fresh.diff).toContain("+fresh");
  // The zero byte makes git treat the file as binary, and its bytes must then not be shown as
  // text.
  write("picture", "\0\x01");
  const picture = await client.diff("repo", { path: "picture", status: "??" });
  expect(picture).toMatchObject({ content: "", diff: expect.stringMatching(/^Binary files /m) });
  write("empty", "");
  const empty = await client.diff("repo", { path: "empty", status: "??" });
  expect(empty.diff).toBe("(new file — no content preview)");
  rmSync(join(checkout, "[a] $x.txt"));
  const deleted = await client.diff("repo", { path: "[a] $x.txt", status: "D" });
  expect(deleted).toMatchObject({ content: "" });
  expect(deleted.diff).toContain("-two");
});

test("a diff tells of old encodings, links and modes", async () => {
  const { client } = clientOf();
  // In Latin-1 "ü" is one byte that is not valid UTF-8. The shell's output then has replacement
  // signs, upon which the client runs the command again as base64 and decodes it line by line.
  const latin = (text: string) => writeFileSync(join(checkout, "latin"), text, "latin1");
  latin("für\nalt\n");
  write("tool", "#!/bin/sh\0");
  commit("Begin");
  latin("für\nspät\n");
  symlinkSync("latin", join(checkout, "link"));
  // Only the mode changes, so the diff has no `@@` part and the content stays empty although the
  // file can be read.
  chmodSync(join(checkout, "tool"), 0o755);

  const text = await client.diff("repo", { path: "latin", status: "M" });
  expect(text).toMatchObject({ content: "für\nspät\n", diff: expect.stringMatching(/^\+spät$/m) });
  const link = await client.diff("repo", { path: "link", status: "??" });
  // Reading the path would follow the link and bring the text of `latin`; the content must be
  // empty instead.
  expect(link).toMatchObject({ content: "", note: "Link to latin" });
  const tool = await client.diff("repo", { path: "tool", status: "M" });
  expect(tool).toMatchObject({ content: "", diff: expect.stringMatching(/^new mode 100755$/m) });
});

test("a checkout that is gone is an error, and nothing of it is cached", async () => {
  const { client, written } = clientOf();
  write("new", "");
  // Moved within `folder`, so `cd` fails while the cleanup still finds everything.
  renameSync(checkout, join(folder, "elsewhere"));

  await expect(client.listFiles("repo")).rejects.toThrow("no longer on its computer");
  await expect(client.listBranches("repo")).rejects.toThrow();
  await expect(client.history("repo")).rejects.toThrow();
  // Failing to read the file is forgiven, but failing to get the diff is not, and that rejects the
  // whole reading.
  await expect(client.diff("repo", { path: "new", status: "??" })).rejects.toThrow();
  expect(written).toEqual([]);
});

test("a mounted folder is read where it is mounted; without a computer there is nothing", async () => {
  write("a", "");
  // The row has no `checkout_path`, so the path falls back to `mount_path`.
  expect(await clientOf({ mount_path: checkout }).client.listFiles("repo")).toHaveLength(1);
  expect(await clientOf({ checkout_computer_id: null }).client.listFiles("repo")).toEqual([]);
});

test("on Windows a whole command is one encoded script", () => {
  const command = gitCommandsFor("win32").git("C:\\it’s & 'that'", ["status"]);

  // The base64 signs mean nothing to the shell that starts PowerShell, unlike the "&" in the path.
  expect(command).toMatch(/^powershell -NoProfile -EncodedCommand [\w+/=]+$/);
  // PowerShell expects the encoded script as UTF-16 with the low byte first.
  const script = Buffer.from(command.split(" ").at(-1) ?? "", "base64").toString("utf16le");
  // Both kinds of quote are doubled, since PowerShell would end the text at either. The third
  // quote after "that" closes the argument.
  expect(script).toContain("-LiteralPath 'C:\\it’’s & ''that''' ");
});
