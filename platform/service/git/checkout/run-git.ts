import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { guardedFolder } from "#shared/device/process-guard.ts";
import { type ProcessResult, runProcess } from "#shared/device/run-process.ts";
import { wayOut } from "#shared/device/way-out.ts";
import { hasKnownCaller, obstacleToCaller } from "../../computers/current-caller.ts";
import { ownVia } from "../../origins.ts";

export type GitCredential =
  | {
      username: string;
      token: string;
      /** Of the repository. No other server is told, whatever remote the checkout has been given since. */
      address: string;
    }
  | { privateKey: string };

export interface GitOptions {
  credential?: GitCredential;
  env?: NodeJS.ProcessEnv;
  /** For its standard input. */
  input?: string;
  /** Of its standard output. */
  encoding?: BufferEncoding;
  timeoutMs?: number;
  signal?: AbortSignal;
}

/** Runs git in one folder. Answers whatever git says; its `exitCode` tells of a failure. */
export type RunGit = (args: readonly string[], options?: GitOptions) => Promise<ProcessResult>;

/** For what a remote sends or gets. A large repository takes its time on a slow line; a silent one is given up sooner. */
export const transferTimeoutMs = 4 * 3_600_000;

/** A commit outlasts a power failure right after it. Without "batch", each file of a large one would take as long as all. */
export const lastingWrites = ["-c", "core.fsync=added", "-c", "core.fsyncMethod=batch"];

/** What the settings of the machine and of a checkout may not change. */
const settings = [
  // A helper would keep the token on the disk.
  "credential.helper=",
  "credential.useHttpPath=false",
  // Members may change the files that these run, and would so reach the machine.
  "core.hooksPath=/dev/null",
  "core.fsmonitor=false",
  // They ask for a passphrase.
  "commit.gpgSign=false",
  "push.gpgSign=false",
  // A server at work on something says so every few seconds.
  "http.lowSpeedLimit=1",
  "http.lowSpeedTime=60",
  "checkout.defaultRemote=origin",
  "submodule.recurse=false",
].flatMap((setting) => ["-c", setting]);

/**
 * The service answers its own user more than others. It must not take for his what somebody outside has asked for, nor what
 * it goes on with by itself: any server can lead git on to this one.
 */
const forOutsiders = ["-c", `http.extraHeader=Via: ${ownVia}`];

/** Of the service's environment: its own settings, and what would lead git to another repository. */
const withheld =
  /^(SERVICE_.*|GIT_(DIR|WORK_TREE|INDEX_FILE|COMMON_DIR|OBJECT_DIRECTORY|ALTERNATE_.*|PREFIX|NAMESPACE|CONFIG|CONFIG_(PARAMETERS|COUNT|KEY_.*|VALUE_.*)|TRACE.*|CURL_VERBOSE)|SSH_ASKPASS.*)$/;

/**
 * Runs git in the folder `place`; every git command of the service goes this way. Never rejects: whatever goes
 * wrong is in `exitCode` and, in English, in `stderr`. Put `--` before an argument that somebody has typed.
 */
export async function runGit(
  place: string,
  args: readonly string[],
  { credential, env, input, encoding, timeoutMs = 60_000, signal }: GitOptions = {},
): Promise<ProcessResult> {
  const access = accessBy(credential);
  const origin = hasKnownCaller() && !obstacleToCaller() ? [] : forOutsiders;
  try {
    const result = await runProcess("git", [...settings, ...lastingWrites, ...origin, ...args], {
      cwd: place,
      // Git heeds whole paths only.
      env: { ...environment(resolve(place)), ...access.env, ...env },
      input,
      encoding,
      timeoutMs,
      signal,
    });
    return { ...result, stderr: withoutPasswords(result.stderr) };
  } finally {
    access.remove();
  }
}

/** Nothing of the machine's owner: whoever connects a repository would use their passwords and keys. */
function environment(place: string): NodeJS.ProcessEnv {
  const inherited = Object.entries(process.env).filter(([name]) => !withheld.test(name));
  return {
    // By these the owner may decide otherwise.
    GIT_ALLOW_PROTOCOL: "http:https:ssh",
    GIT_CONFIG_GLOBAL: "/dev/null",
    // A merge or a switch would end half-way at a file that Git LFS can't load. So that stays the text that git holds.
    GIT_LFS_SKIP_DOWNLOAD_ERRORS: "1",
    ...Object.fromEntries(inherited),
    ...wayOut(),
    // The same as for the commands of members on this computer, who so see the same files as ignored.
    HOME: dirname(place),
    LANGUAGE: "en",
    LC_ALL: "C.UTF-8",
    // A name such as ":(top)*" means that one file.
    GIT_LITERAL_PATHSPECS: "1",
    // In a folder that is no checkout any more, git would work on the repository around the data folder.
    GIT_CEILING_DIRECTORIES: dirname(place),
    GIT_TERMINAL_PROMPT: "0",
    GIT_ASKPASS: "",
    GIT_EDITOR: ":",
  };
}

/** A terminal may have put one into the address of a remote. */
function withoutPasswords(text: string): string {
  return text.replace(/(\w:\/\/)[^\s/@]*:[^\s/@]*@/g, "$1");
}

/** Git calls this program with the question that it would ask a person. */
const askpass = `#!/bin/sh
case "$1" in
  "Username for '$ASKPASS_SERVER': ") printf '%s\\n' "$ASKPASS_USERNAME" ;;
  "Password for '\${ASKPASS_SERVER%%://*}://"*"@\${ASKPASS_SERVER#*://}': ") printf '%s\\n' "$ASKPASS_TOKEN" ;;
  *) exit 1 ;;
esac
`;

/** Puts a secret where this one command finds it, and nobody who reads its arguments. */
function accessBy(credential?: GitCredential): { env: NodeJS.ProcessEnv; remove(): void } {
  if (!credential) {
    return { env: { GIT_SSH_COMMAND: sshWith("-o PubkeyAuthentication=no") }, remove: () => {} };
  }
  if ("privateKey" in credential) {
    const { file, remove } = keyFile(credential.privateKey);
    return { env: { GIT_SSH_COMMAND: sshWith(`-o IdentitiesOnly=yes -i '${file}'`) }, remove };
  }
  const { file, remove } = briefFile(askpass, 0o700);
  const { username, token, address } = credential;
  const env = {
    GIT_ASKPASS: file,
    ASKPASS_SERVER: address.replace(/^(\w+:\/\/)(?:[^/@]*@)?([^/]*).*$/s, "$1$2"),
    ASKPASS_USERNAME: username,
    ASKPASS_TOKEN: token,
  };
  return { env, remove };
}

/** Whether ssh can read it, and asks for no passphrase. Where nobody can tell, git will. */
export async function isUsableKey(privateKey: string): Promise<boolean> {
  const { file, remove } = keyFile(privateKey);
  try {
    const options = { cwd: dirname(file), env: process.env, timeoutMs: 60_000 };
    const { exitCode } = await runProcess("ssh-keygen", ["-y", "-P", "", "-f", file], options);
    return exitCode === 0 || exitCode === 127;
  } finally {
    remove();
  }
}

/** For ssh, which refuses a key without a line feed at its end, and one with line ends of Windows. */
function keyFile(privateKey: string) {
  return briefFile(`${privateKey.replaceAll("\r", "").trim()}\n`, 0o600);
}

function briefFile(text: string, mode: number): { file: string; remove(): void } {
  const folder = mkdtempSync(join(guardedFolder(), "credential-"));
  const file = join(folder, "credential");
  writeFileSync(file, text, { mode });
  return { file, remove: () => rmSync(folder, { recursive: true, force: true }) };
}

function sshWith(options: string): string {
  const program = process.env.GIT_SSH_COMMAND ?? "ssh -F none -o IdentityAgent=none";
  // Users read what comes from it, and a new host is no error.
  const quiet = "-o BatchMode=yes -o StrictHostKeyChecking=accept-new -o LogLevel=ERROR";
  // The fourth unanswered question ends it.
  const patience = "-o ConnectTimeout=60 -o ServerAliveInterval=15";
  return `${program} ${quiet} ${patience} ${options}`;
}
