import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { type ProcessResult, runProcess } from "../../run-process.ts";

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
  timeoutMs?: number;
  signal?: AbortSignal;
}

/** What the settings of a machine or a checkout may not change. */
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
].flatMap((setting) => ["-c", setting]);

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
  { credential, env, timeoutMs = 60_000, signal }: GitOptions = {},
): Promise<ProcessResult> {
  const secrets = credential && handOver(credential);
  try {
    return await runProcess("git", [...settings, ...args], {
      cwd: place,
      timeoutMs,
      signal,
      env: { ...environment(place), ...secrets?.env, ...env },
    });
  } finally {
    secrets?.remove();
  }
}

function environment(place: string): NodeJS.ProcessEnv {
  const inherited = Object.entries(process.env).filter(([name]) => !withheld.test(name));
  return {
    // By these the owner of the machine may decide otherwise.
    GIT_ALLOW_PROTOCOL: "http:https:ssh",
    GIT_SSH_COMMAND: "ssh",
    ...Object.fromEntries(inherited),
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

/** Git calls this program with the question that it would ask a person. */
const askpass = `#!/bin/sh
case "$1" in
  "Username for '$ASKPASS_SERVER': ") printf '%s\\n' "$ASKPASS_USERNAME" ;;
  "Password for '\${ASKPASS_SERVER%%://*}://"*"@\${ASKPASS_SERVER#*://}': ") printf '%s\\n' "$ASKPASS_TOKEN" ;;
  *) exit 1 ;;
esac
`;

/** Puts a secret where this one command finds it, and nobody who reads its arguments. */
function handOver(credential: GitCredential): { env: NodeJS.ProcessEnv; remove(): void } {
  const folder = mkdtempSync(join(tmpdir(), "git-credential-"));
  const remove = () => rmSync(folder, { recursive: true, force: true });
  const file = join(folder, "credential");
  if ("privateKey" in credential) {
    // ssh refuses a key without a line feed at its end, and one with line ends of Windows.
    const key = `${credential.privateKey.replaceAll("\r", "").trim()}\n`;
    writeFileSync(file, key, { mode: 0o600 });
    const options = "-o IdentitiesOnly=yes -o BatchMode=yes -o StrictHostKeyChecking=accept-new";
    const ssh = process.env.GIT_SSH_COMMAND ?? "ssh";
    return { env: { GIT_SSH_COMMAND: `${ssh} -i '${file}' ${options}` }, remove };
  }
  writeFileSync(file, askpass, { mode: 0o700 });
  const { username, token, address } = credential;
  const server = address.replace(/^(\w+:\/\/)(?:[^/@]*@)?([^/]*).*$/s, "$1$2");
  const env = {
    GIT_ASKPASS: file,
    ASKPASS_SERVER: server,
    ASKPASS_USERNAME: username,
    ASKPASS_TOKEN: token,
  };
  return { env, remove };
}
