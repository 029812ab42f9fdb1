import { spawn } from "node:child_process";
import { mkdirSync, mkdtempSync } from "node:fs";
import type { Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** How long a program has to clean up, as git does with its locks, before it is killed. */
export const graceMs = 2000;

interface Guard {
  input: Socket;
  folder: string;
}

/** Hears of each group that begins and ends. When its input ends, so has the process that it stands for. */
const script = `
  folder=$1 groups=
  while read -r sign group; do
    case $sign in
      +) groups="$groups $group " ;;
      -) groups="\${groups%% $group *}\${groups#* $group }" ;;
    esac
  done
  for group in $groups; do kill -s TERM -- "-$group"; done
  rm -rf -- "$folder"
  [ -z "$groups" ] || sleep ${graceMs / 1000}
  for group in $groups; do kill -s KILL -- "-$group"; done`;

let running: Guard | null = null;

/** Ends a process group with this process, also when that is killed. The answer lets it go. */
export function guardGroup(leader: number): () => void {
  const { input } = theGuard();
  input.write(`+ ${leader}\n`);
  return () => void input.write(`- ${leader}\n`);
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
    stdio: ["pipe", "ignore", "ignore"],
  });
  const input = guard.stdin as Socket;
  for (const emitter of [guard, input]) emitter.on("error", () => {});
  // Neither keeps this process running.
  guard.unref();
  input.unref();
  running = { input, folder };
  return running;
}
