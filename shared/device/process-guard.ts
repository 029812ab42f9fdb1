import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { lutimesSync, mkdtempSync, readdirSync, rmSync, symlinkSync } from "node:fs";
import type { Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { attempt } from "../attempt.ts";
import { entryAt } from "./disk-paths.ts";
import { ownStreams } from "./kept-files.ts";

/** How long a program has to clean up, as git does with its locks, before it is killed. */
export const graceMs = 2000;

/** Systems clear what nobody has touched for some days. Programs go by the names in there for longer. */
const touchEveryMs = 12 * 3_600_000;

interface Guard {
  input: Socket;
  folder: string;
}

/**
 * Hears of each group that begins and ends, and of an entry that marks programs by their environment. When its input
 * ends, so has the process that it stands for. A shell tells its jobs of HUP only.
 */
const script = `
  folder=$1 groups= mark=
  while read -r sign rest; do
    case $sign in
      +) groups="$groups $rest " ;;
      -) groups="\${groups%% $rest *}\${groups#* $rest }" ;;
      =) mark=$rest ;;
    esac
  done
  end() {
    for group in $groups; do kill -s "$1" -- "-$group"; done
    [ -z "$mark" ] || for file in $(grep -lszxFe "$mark" /proc/[0-9]*/environ); do
      file=\${file%/*}
      kill -s "$1" "\${file##*/}"
    done
  }
  # Another account may have made the folder anew.
  is_own() { [ ! -L "$folder" ] && [ -O "$folder" ]; }
  end HUP
  end TERM
  if is_own; then
    for link in "$folder"/*.draft; do
      [ ! -L "$link" ] || rm -f -- "$(readlink "$link")"
    done
    rm -rf -- "$folder"
  fi
  [ -z "$groups$mark" ] || sleep ${graceMs / 1000}
  end KILL
  # A program that was ending has gone on to write.
  if is_own; then rm -rf -- "$folder"; fi`;

let running: Guard | null = null;

/** Ends a process group with this process, also when that is killed. The answer lets it go. */
export function guardGroup(leader: number): () => void {
  const { input } = theGuard();
  input.write(`+ ${leader}\n`);
  return () => void input.write(`- ${leader}\n`);
}

/** Signals all programs of a group, as far as they still run. */
export function endGroup(group: number, signal: NodeJS.Signals) {
  try {
    process.kill(-group, signal);
  } catch {
    // All of it has ended.
  }
}

/**
 * Ends with this process whatever has this entry in its environment, also what has left its group and its parents.
 * Only Linux can tell.
 */
export function guardMarked(entry: string) {
  theGuard().input.write(`= ${entry}\n`);
}

/** Deletes an unfinished file if this process is killed. The answer lets it go. */
export function guardDraft(path: string): () => void {
  const link = join(guardedFolder(), `${randomUUID()}.draft`);
  // With a full disk for temporary files others can still be written.
  attempt(() => symlinkSync(path, link));
  return () => rmSync(link, { force: true });
}

/** Whatever lies in here goes with this process, also when that is killed. */
export function guardedFolder(): string {
  const { folder } = theGuard();
  if (isOwnFolder(folder)) return folder;
  // The system has cleared it all the same, as after a long sleep. Another account may have its name by now.
  running = startGuard();
  return running.folder;
}

function isOwnFolder(place: string): boolean {
  const entry = entryAt(place);
  return Boolean(entry?.isDirectory()) && entry?.uid === process.getuid?.();
}

function theGuard(): Guard {
  if (!running?.input.writable) running = startGuard();
  return running;
}

/** Those before it go on for the groups that they know. */
function startGuard(): Guard {
  const folder = mkdtempSync(join(tmpdir(), "guarded-"));
  const guard = spawn("/bin/sh", ["-c", script, "guard", folder], {
    cwd: "/",
    detached: true,
    stdio: ownStreams("pipe", "ignore", "ignore"),
  });
  const input = guard.stdin as Socket;
  for (const emitter of [guard, input]) emitter.on("error", () => {});
  const freshening = setInterval(() => attempt(() => touchAll(folder)), touchEveryMs);
  // None of them keeps this process running.
  for (const each of [guard, input, freshening]) each.unref();
  return { input, folder };
}

function touchAll(folder: string) {
  const now = new Date();
  for (const name of ["", ...readdirSync(folder)]) lutimesSync(join(folder, name), now, now);
}
