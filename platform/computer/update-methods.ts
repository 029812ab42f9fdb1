import { existsSync } from "node:fs";
import { z } from "zod";
import { type Methods, method } from "./calls.ts";
import type { Shells } from "./shells/shells.ts";

const none = z.object({});

/** A restart brings the newest program, which the next build has written over this one. */
export function updateMethods(
  shells: Shells,
  /** Ends this process, and has another one begin. */
  restart: () => void,
  /** Somebody who looks in from elsewhere. Answers the reason to wait for them. */
  findViewer: () => Promise<string | null>,
): Methods {
  return {
    // Only services of before ask it. A newer one knows by itself what it has.
    "daemon.updateCheck": method(none, () => ({ availableVersion: null })),
    "daemon.canRestartNow": method(none, async () => {
      const reason = shells.areAtWork ? "Something runs in a terminal." : await findViewer();
      return reason ? { ok: false, reason } : { ok: true };
    }),
    "daemon.updateApply": method(none, () => {
      // Its checkout was moved, and the next program would not come.
      if (!existsSync(process.argv[1] as string)) {
        throw new Error("Its program is not there any more. Add this computer anew.");
      }
      // After the answer.
      setTimeout(restart, 100);
      return { success: true };
    }),
  };
}
