import type { AppRuntime } from "../app-runtime.ts";
import { waitAtMost } from "../db/time-limit.ts";
import { bootStopwatch, logFailure } from "./session-reports.ts";
import type { SessionTransitions } from "./session-transitions.ts";
import { StoredSession } from "./stored-session.ts";

/** The daemon tells its identity only once it can be reached, which may be never. */
const computerIdentityTimeoutMs = 10_000;

/**
 * At the start of a page: enters the window's own user, else the identity that was active last in any
 * window. A user waits for no network.
 */
export async function restoreSession(runtime: AppRuntime, transitions: SessionTransitions) {
  const { accountGate, accounts, analytics, computer, daemonLaunched, session, storage } = runtime;
  const report = bootStopwatch(analytics);
  await storage.whenReady?.();
  report("session.storageReady");

  const stored = new StoredSession(storage);
  const last = stored.readLastActive();
  const wasComputer = last?.type === "computer";
  if (daemonLaunched || wasComputer) {
    const identity = computer.loadComputerIdentity();
    const { isLate } = await waitAtMost(computerIdentityTimeoutMs, identity);
    if (computer.hasMachineToken) return void (await transitions.enterComputer());
    if (isLate && wasComputer) {
      // A device that has just started takes its time. Unless somebody signs in first, it goes on as it was.
      void identity.then(() => {
        const isLast = stored.readLastActive()?.type === "computer";
        const isFree = isLast && !session.activeSession;
        if (isFree && computer.hasMachineToken) void accountGate.enterComputerMode();
      });
      return transitions.setLoading(false);
    }
  }
  if (!wasComputer) {
    const ownUserId = await accounts.getUserForWindow().catch(logFailure("read window user"));
    const userId = ownUserId ?? last?.userId ?? stored.readUser()?.id;
    if (userId && (await transitions.enter(userId, { awaitStart: false })) === "ok") return;
  }
  stored.writeLastActive(null);
  transitions.setLoading(false);
}
