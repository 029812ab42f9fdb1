import { chownSync, readdirSync } from "node:fs";
import { join } from "node:path";

const nobodyId = 65_534;

/** Nothing is closed to root. So what shall meet a closed folder runs as somebody else, who gets all in `folder`. */
export async function asPlainUser(folder: string, work: () => unknown): Promise<void> {
  const isRoot = process.getuid?.() === 0;
  if (isRoot) {
    const names = readdirSync(folder, { recursive: true }).map(String);
    for (const name of ["", ...names]) chownSync(join(folder, name), nobodyId, nobodyId);
    process.seteuid?.(nobodyId);
  }
  try {
    await work();
  } finally {
    if (isRoot) process.seteuid?.(0);
  }
}
