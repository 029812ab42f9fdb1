import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { mkdirSync, mkdtempSync, rmSync, symlinkSync } from "node:fs";
import type { Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { attempt } from "../attempt.ts";
import { ownStreams } from "./kept-files.ts";

/** How long a program has to clean up, as git does with its locks, before it is killed. */
export const graceMs = 2000;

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
  end HUP
  end TERM
  for link in "$folder"/*.draft; do
    [ ! -L "$link" ] || rm -f -- "$(readlink "$link")"
  done
  rm -rf -- "$folder"
  [ -z "$groups$mark" ] || sleep ${graceMs / 1000}
  end KILL
  # A program that was ending has gone on to write.
  rm -rf -- "$folder"`;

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
  // Systems clear their folder for temporary files now and then.
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  return folder;
}

function theGuard(): Guard {
  if (running?.input.writable) return running;
  const folder = mkdtempSync(join(tmpdir(), "guarded-"));
  const guard = spawn("/bin/sh", ["-c", script, "guard", folder], {
    cwd: "/",
    detached: true,
    stdio: ownStreams("pipe", "ignore", "ignore"),
  });
  const input = guard.stdin as Socket;
  for (const emitter of [guard, input]) emitter.on("error", () => {});
  // Neither keeps this process running.
  guard.unref();
  input.unref();
  running = { input, folder };
  return running;
}
