/*
 * Answers the pages' calls to sign in and holds at most one registered attempt for each page. A
 * call loads its provider's module, then run() ends the page's earlier attempt and races the new
 * visit against an abort signal. Cancelling, the time limit and the events of the page all go
 * through that one signal, so each gives the same cancelled answer.
 */
import type { WebContents } from "#platform/desktop/contract.ts";
import { Disposers } from "#shared/runtime/ground/stores/disposers.ts";
import { toError } from "#shared/to-error.ts";
import type { DesktopSignInResult } from "#shared/types/sign-in.ts";
import type { Clock } from "../clock.ts";
import type { Shell } from "../shell.ts";

const SIGN_IN_WAIT_MS = 10 * 60_000;

type Visit = (signal: AbortSignal) => Promise<DesktopSignInResult>;

/** What signing in needs is loaded with the first attempt: most starts never do. */
export function registerSignInIpc(shell: Shell) {
  const { calls, clock } = shell;
  const attempts = new SignInAttempts(clock);
  calls.handle("auth:googleIdToken", async ({ sender }, payload) => {
    const { completeGoogleDesktopSignIn } = await import("./google-sign-in.ts");
    return attempts.run(sender, (signal) => completeGoogleDesktopSignIn(shell, payload, signal));
  });
  calls.handle("auth:appleIdToken", async ({ sender }, payload) => {
    const { completeAppleWebSignIn } = await import("./apple-sign-in.ts");
    return attempts.run(sender, (signal) => completeAppleWebSignIn(shell, payload, signal));
  });
  calls.on("auth:cancel", ({ sender }) => attempts.end(sender));
}

/**
 * The visits to providers. Each page has one at a time, which ends with the page's document: nobody would take the
 * answer any more.
 */
class SignInAttempts {
  private readonly running = new Map<WebContents, AbortController>();

  constructor(private readonly clock: Clock) {}

  /**
   * Does nothing for a page without an attempt. The entry stays in the map until run() removes it.
   */
  end(page: WebContents) {
    this.running.get(page)?.abort();
  }

  async run(page: WebContents, visit: Visit): Promise<DesktopSignInResult> {
    // Has to come before the new controller is set, or it would abort that one.
    this.end(page);
    const attempt = new AbortController();
    this.running.set(page, attempt);
    const end = () => attempt.abort();
    const disposers = new Disposers();
    disposers.add(
      this.clock.after(SIGN_IN_WAIT_MS, end),
      page.on("did-start-navigation", ({ isMainFrame, isSameDocument }) => {
        // A navigation in a subframe or within the same document leaves the asking document in
        // place, so the attempt goes on.
        if (isMainFrame && !isSameDocument) end();
      }),
      page.on("render-process-gone", end),
      page.on("destroyed", end),
    );
    const { signal } = attempt;
    // Lets run() answer at once, even when the visit is slow to heed the signal.
    const ended = new Promise<DesktopSignInResult>((resolve) => {
      signal.addEventListener("abort", () => resolve({ ok: false, cancelled: true }));
    });
    try {
      return await Promise.race([visit(signal), ended]);
    } catch (error) {
      return { ok: false, error: toError(error).message };
    } finally {
      // Whatever the visit has opened goes by this.
      end();
      disposers.dispose();
      // A later attempt may hold the entry by now; deleting that would put it out of end()'s
      // reach.
      if (this.running.get(page) === attempt) this.running.delete(page);
    }
  }
}
