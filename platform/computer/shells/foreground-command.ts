import { readdirSync, readFileSync } from "node:fs";
import type { IPty } from "@lydell/node-pty";

/** What has a terminal's keyboard, with its arguments where the system tells them; null while that is the shell. */
export function foregroundCommand({ pid, process: name }: IPty): string | null {
  try {
    const [, , , , , group] = statusOf(pid);
    if (Number(group) === pid) return null;
    const command = readFileSync(`/proc/${group}/cmdline`, "utf8");
    return command.replaceAll("\0", " ").trim() || name;
  } catch {
    return name;
  }
}

/** Whether a shell has anything under way, also behind it or stopped. True where the system doesn't tell. */
export function hasPrograms({ pid }: IPty): boolean {
  if (process.platform !== "linux") return true;
  return readdirSync("/proc").some((name) => {
    try {
      const [state, , , session] = statusOf(name);
      return Number(session) === pid && Number(name) !== pid && state !== "Z";
    } catch {
      // It is no process, or has ended meanwhile.
      return false;
    }
  });
}

/** Its state, parent, group, session, terminal and the group that has the keyboard there, as Linux writes them. */
function statusOf(pid: number | string): string[] {
  const status = readFileSync(`/proc/${pid}/stat`, "utf8");
  // After the name of the program, which may hold anything.
  return status.slice(status.lastIndexOf(")") + 2).split(" ");
}
