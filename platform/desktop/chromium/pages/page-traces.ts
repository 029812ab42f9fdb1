import { rmSync } from "node:fs";
import { join } from "node:path";

const names = ["History", "Favicons", "shared_proto_db"];

/**
 * Chromium notes by itself where pages have an icon from and what they saved, whatever their partition is. The program
 * reads none of this, and an incognito page may leave nothing. Chromium must not run.
 */
export function clearPageTraces(userData: string) {
  for (const name of names.flatMap((name) => [name, `${name}-journal`])) {
    try {
      rmSync(join(userData, "Chromium", "Default", name), { recursive: true, force: true });
    } catch {
      // What can't be deleted now goes with the next start.
    }
  }
}
