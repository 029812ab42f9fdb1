/*
 * Clones from and pushes to a running test service with real git, over HTTP as a user would. `git`
 * returns what a command says, `change` makes a commit in a clone, and `pushAsOwner` sends it in
 * the name of the service's own user. What a push has done is then read back through a second
 * clone or `ls-remote`.
 */
import { randomBytes } from "node:crypto";
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { workFor } from "../../computers/current-caller.ts";
import type { TestService } from "../../contract.ts";
import { startTestService } from "../../testing.ts";
import { type GitOptions, runGit } from "../checkout/run-git.ts";

let service: TestService;
let folder: string;

beforeEach(async () => {
  service = await startTestService();
  folder = mkdtempSync(join(tmpdir(), "code-host-"));
});
afterEach(async () => {
  await service.close();
  rmSync(folder, { recursive: true });
});

const addressOf = (name: string) => `${service.url}/git/${name}.git`;

/**
 * A commit needs an identity, and `runGit` by default keeps git from reading the user's global
 * settings.
 */
const author = {
  GIT_AUTHOR_NAME: "Ben",
  GIT_AUTHOR_EMAIL: "ben@test.example",
  GIT_COMMITTER_NAME: "Ben",
  GIT_COMMITTER_EMAIL: "ben@test.example",
};

/**
 * Gives the error text on failure instead of throwing, so a refusal can be compared like an
 * answer, and a quiet success is an empty string.
 */
async function git(place: string, args: string[], options: GitOptions = {}): Promise<string> {
  const result = await runGit(join(folder, place), args, { env: author, ...options });
  return result.exitCode === 0 ? result.stdout.trim() : result.stderr;
}

/**
 * Without a known caller `runGit` adds a Via header that marks the request as an outsider's, and
 * the same push then ends in a 403.
 */
function pushAsOwner(place: string): Promise<string> {
  return workFor(null, () => git(place, ["push", "--quiet"]));
}

async function change(place: string, name: string, content: string | Buffer) {
  writeFileSync(join(folder, place, name), content);
  await git(place, ["add", "--all"]);
  await git(place, ["commit", "--quiet", "-m", `Change ${name}`]);
}

// Random bytes hardly compress, so the push stays near 3 MB, above the 1 MiB up to which git by
// default sends a request in one piece.
test("a colleague clones the website, and what they push another one gets", async () => {
  await git("", ["clone", "--quiet", addressOf("acme/website"), "ben"]);
  expect(readdirSync(join(folder, "ben"))).toContain("index.html");
  expect(await git("ben", ["branch", "--remotes"])).toContain("origin/feature/x");

  // Git sends so much piece by piece.
  await change("ben", "photo", randomBytes(3_000_000));
  // As for somebody outside.
  expect(await git("ben", ["push", "--quiet"])).toContain("error: 403");
  expect(await pushAsOwner("ben")).toBe("");
  await git("", ["clone", "--quiet", addressOf("acme/website"), "cara"]);
  expect(await git("cara", ["log", "-1", "--format=%an: %s"])).toBe("Ben: Change photo");
});

test("the notes open to a token that holds", async () => {
  const address = addressOf("acme/notes");
  // An empty token means no credential at all: git then fails at asking for a name, whereas a
  // refused token gets as far as a failed authentication.
  const askWith = (token: string) =>
    git("", ["ls-remote", "--heads", address], {
      credential: token ? { username: "ben", token, address } : undefined,
    });
  expect(await askWith("a token")).toContain("refs/heads/main");
  expect(await askWith("expired")).toContain("Authentication failed");
  expect(await askWith("")).toContain("could not read Username");
});

test("a protected branch takes no push, and an empty repository the first one", async () => {
  await git("", ["clone", "--quiet", addressOf("acme/locked"), "locked"]);
  await change("locked", "a", "a");
  expect(await pushAsOwner("locked")).toContain(
    "remote: error: Protected branch update failed for refs/heads/main.",
  );

  await git("", ["clone", "--quiet", addressOf("acme/empty"), "empty"]);
  await change("empty", "a", "a");
  expect(await pushAsOwner("empty")).toBe("");
  // The silent push alone would not show that the branch has arrived, so the service is asked for
  // it.
  expect(await git("", ["ls-remote", addressOf("acme/empty")])).toContain("refs/heads/main");
  expect(await git("", ["ls-remote", addressOf("acme/other")])).toContain("not found");
});
