import { readFileSync } from "node:fs";
import type { IPty } from "@lydell/node-pty";

/** What has a terminal's keyboard, with its arguments where the system tells them; null while that is the shell. */
export function foregroundCommand({ pid, process: name }: IPty): string | null {
  try {
    const status = readFileSync(`/proc/${pid}/stat`, "utf8");
    // After the name of the program, which may hold anything.
    const [, , , , , group] = status.slice(status.lastIndexOf(")") + 2).split(" ");
    if (Number(group) === pid) return null;
    const command = readFileSync(`/proc/${group}/cmdline`, "utf8");
    return command.replaceAll("\0", " ").trim() || name;
  } catch {
    return name;
  }
}
