import type { AppRuntime } from "../app-runtime.ts";
import { waitAtMost } from "../ground/db/time-limit.ts";
import { bootStopwatch, logFailure } from "./session-reports.ts";
import { computerIdentityTimeoutMs, type SessionTransitions } from "./session-transitions.ts";
import { StoredSession } from "./stored-session.ts";

/**
 * At the start of a page: enters the window's own identity, else the one that was active last in any
 * window. A user waits for no network.
 */
export async function restoreSession(runtime: AppRuntime, transitions: SessionTransitions) {
  const { accountGate, accounts, analytics, computer, daemonLaunched, session, storage } = runtime;
  const report = bootStopwatch(analytics);
  await storage.whenReady?.();
  report("session.storageReady");

  /** What the account gate offers has to be known by then: it must not cover what somebody does there. */
  const openForNobody = async () => {
    await computer.findMachineToken();
    transitions.setLoading(false);
  };

  const enterUser = async (userId: string | null | undefined) =>
    Boolean(userId) && (await transitions.enter(userId as string, { awaitStart: false })) === "ok";

  const stored = new StoredSession(storage);
  const ownUserId = await accounts.getUserForWindow().catch(logFailure("read window user"));
  // Whoever is entered first gets the tabs that the window was opened for.
  if (!daemonLaunched && !stored.isComputer && (await enterUser(ownUserId))) return;

  const isStillComputer = () => stored.isComputer || stored.readLastActive()?.type === "computer";
  const wasComputer = isStillComputer();
  if (daemonLaunched || wasComputer) {
    const identity = computer.loadComputerIdentity();
    const { isLate } = await waitAtMost(computerIdentityTimeoutMs, identity);
    if (!isLate && computer.hasMachineToken) {
      if ((await transitions.enterComputer()) === "ok") return;
      accountGate.failComputerHandoff();
      return openForNobody();
    }
    if (isLate && wasComputer) {
      // A device that has just started takes its time. Unless somebody begins to sign in, it goes on as it was.
      void identity.then(() => {
        const isInUse = session.activeSession || session.authModalVisible || accountGate.open;
        const isFree = isStillComputer() && !isInUse;
        if (isFree && computer.hasMachineToken) void accountGate.enterComputerMode();
      });
      return openForNobody();
    }
  }
  const last = stored.readLastActive();
  const lastUserId = last?.type === "user" ? last.userId : stored.readUser()?.id;
  if (!wasComputer && (await enterUser(ownUserId ?? lastUserId))) return;
  stored.writeLastActive(null);
  if (stored.isComputer) stored.writeUser(null);
  await openForNobody();
}
