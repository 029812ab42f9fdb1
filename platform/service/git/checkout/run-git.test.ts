/*
 * Runs real git through `runGit` and checks which secrets, proxies and settings take effect. Each
 * test gets a new repository in a temporary folder, which in some tests is the surrounding one
 * that git must not fall back on. The HTTP remotes answer 401 to whatever they are asked, so the
 * tests read git's error text and what the servers or a small script in the place of ssh have
 * noted.
 */
import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join, relative } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { runGit } from "./run-git.ts";

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "run-git-"));
  execFileSync("git", ["init", "-q", folder]);
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/** A server that asks for a password, and what it was told. */
async function startServer() {
  const told: string[] = [];
  const server = createServer((request, response) => {
    const [, data = ""] = request.headers.authorization?.split(" ") ?? [];
    // Git sends credentials only after a first 401, so the list stays empty for a server that it
    // had nothing to tell.
    if (data) told.push(Buffer.from(data, "base64").toString());
    response.writeHead(401, { "WWW-Authenticate": 'Basic realm="code"' }).end();
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  return { address: `http://127.0.0.1:${port}/a/b.git`, told };
}

test("a token reaches the server of its address, and no other", async () => {
  const own = await startServer();
  const other = await startServer();
  // The quotes, dollar sign, backslash and percent sign would arrive changed if the askpass script
  // let the shell or printf interpret them.
  const token = `it's "$HOME" \\n %`;
  const credential = { username: "anna@example.com", token, address: own.address };
  for (const address of [own.address, other.address]) {
    const { exitCode, stderr } = await runGit(folder, ["ls-remote", "--", address], { credential });
    expect([exitCode, stderr]).toEqual([128, expect.stringContaining("fatal: ")]);
    expect(stderr).not.toContain(token);
  }
  expect(own.told).toContain(`anna@example.com:${token}`);
  expect(other.told).toEqual([]);

  const { stderr } = await runGit(folder, ["ls-remote", "--", own.address]);
  expect(stderr).toContain("could not read Username");
});

test("a company's proxy is not asked for servers of this machine", async () => {
  vi.stubEnv("http_proxy", "http://127.0.0.1:1");
  onTestFinished(() => void vi.unstubAllEnvs());
  const { address } = await startServer();
  const { stderr } = await runGit(folder, ["ls-remote", "--", address]);
  // Git wants a name only after a 401, so this text shows that the request reached the server and
  // not the proxy.
  expect(stderr).toContain("could not read Username");
});

test("a key file lasts as long as its command", async () => {
  const log = join(folder, "log");
  const ssh = join(folder, "ssh");
  // Skips the arguments up to `-i`, then logs the key file's path and content while the command
  // still runs.
  writeFileSync(
    ssh,
    `#!/bin/sh\nwhile [ "$1" != -i ]; do shift; done\necho "$2" > '${log}'; cat "$2" >> '${log}'`,
    { mode: 0o700 },
  );
  // Set on this process, because `runGit` adds its options to this program; in its `env` option it
  // would replace the whole command, `-i` included.
  const before = process.env.GIT_SSH_COMMAND;
  process.env.GIT_SSH_COMMAND = `'${ssh}'`;
  onTestFinished(() => {
    if (before === undefined) delete process.env.GIT_SSH_COMMAND;
    else process.env.GIT_SSH_COMMAND = before;
  });
  const credential = { privateKey: "BEGIN\r\nkey\r\nEND" };
  await runGit(folder, ["ls-remote", "--", "git@example.com:a/b.git"], { credential });
  const [file, ...key] = execFileSync("cat", [log], { encoding: "utf8" }).split("\n");
  // The carriage returns are gone and a line feed was added after END, which gives the last, empty
  // piece.
  expect(key).toEqual(["BEGIN", "key", "END", ""]);
  expect(existsSync(file ?? "")).toBe(false);
});

test("a folder that has lost its repository does not stand for the one around it", async () => {
  const inner = join(folder, "inner");
  mkdirSync(inner);
  // The search for a repository stops at the parent folder, which is one itself, so git fails
  // instead of answering for it.
  expect(await runGit(inner, ["status"])).toMatchObject({
    exitCode: 128,
    stderr: expect.stringContaining("not a git repository"),
  });
  expect((await runGit(join(folder, "gone"), ["status"])).exitCode).toBe(127);
});

test("the settings of a repository around the place do not count", async () => {
  const [own, other] = [await startServer(), await startServer()];
  const setting = `url.${other.address}.insteadOf`;
  execFileSync("git", ["-C", folder, "config", setting, own.address]);
  const place = join(folder, "data");
  mkdirSync(place);
  for (const way of [place, relative("", place)]) {
    const { stderr } = await runGit(way, ["ls-remote", "--", own.address]);
    // Had the setting counted, git would name the other server, whose host differs by its port.
    // The relative way matters since git ignores ceilings that are not whole paths.
    expect(stderr).toContain(new URL(own.address).host);
  }
});
