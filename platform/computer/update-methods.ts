import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { z } from "zod";
import { type Methods, method } from "./calls.ts";
import type { Shells } from "./shells/shells.ts";

/** Goes up when the program answers more or otherwise than before. Its last number is that of the update. */
const ownVersion = "1.1.0";

/** There is one update for each version, and it changes nothing but the number. */
const newerVersion = ownVersion.replace(/0$/, "1");

const none = z.object({});

/** Which version of the program this computer has. */
export class ProgramVersion {
  private readonly updateNote: string;

  constructor(private readonly stateFolder: string) {
    this.updateNote = join(stateFolder, `updated-to-${newerVersion}`);
  }

  get installed(): string {
    return existsSync(this.updateNote) ? newerVersion : ownVersion;
  }

  /** Holds for the program that starts next. */
  update() {
    mkdirSync(this.stateFolder, { recursive: true, mode: 0o700 });
    writeFileSync(this.updateNote, "");
  }
}

export function updateMethods(
  version: ProgramVersion,
  shells: Shells,
  /** Ends this process, and has another one begin. */
  restart: () => void,
  /** Somebody who looks in from elsewhere. Answers the reason to wait for them. */
  findViewer: () => Promise<string | null>,
): Methods {
  return {
    "daemon.updateCheck": method(none, () => {
      return { availableVersion: version.installed === newerVersion ? null : newerVersion };
    }),
    "daemon.canRestartNow": method(none, async () => {
      const reason = shells.list.length > 0 ? "A shell runs." : await findViewer();
      return reason ? { ok: false, reason } : { ok: true };
    }),
    "daemon.updateApply": method(none, () => {
      version.update();
      // After the answer.
      setTimeout(restart, 100);
      return { success: true };
    }),
  };
}
