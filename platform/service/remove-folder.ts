import { rmSync } from "node:fs";
import { setTimeout as wait } from "node:timers/promises";

/** For tests: programs that have just been told to end may still write into their folder. */
export async function removeFolder(folder: string): Promise<void> {
  for (let triesLeft = 50; ; triesLeft--) {
    try {
      return rmSync(folder, { recursive: true, force: true });
    } catch (error) {
      if (triesLeft === 0) throw error;
      await wait(100);
    }
  }
}
