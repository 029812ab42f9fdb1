import { action, observable, observableRef, runInAction } from "mobx";
import { isBrokenFile } from "../../sync/broken-file.ts";
import { toError } from "../../to-error.ts";
import type { ActiveSession } from "../../types/active-session.ts";
import type { AppRuntime } from "../app-runtime.ts";
import { waitAtMost } from "../ground/db/time-limit.ts";
import { Turns } from "../ground/stores/turns.ts";
import { forgetUser } from "./forget-user.ts";
import { bootStopwatch, logFailure } from "./session-reports.ts";
import { SessionRun } from "./session-run.ts";
import { StoredSession } from "./stored-session.ts";

export type SessionEnterResult = "ok" | "logged-out" | "no-computer";

export interface SessionEnterOptions {
  spaceId?: string;
  /** False to go on as soon as the identity is set, without waiting for database and service. */
  awaitStart?: boolean;
}

interface Credentials {
  userId: string;
  email: string;
  token: string;
}

/** The outcome of a change of the identity, which is known only after its turn has ended. */
interface Entry {
  result: Promise<SessionEnterResult> | SessionEnterResult;
}

/** The daemon tells its identity only once it can be reached, which may be never. */
export const computerIdentityTimeoutMs = 10_000;

/** A database that hangs must not keep anybody from leaving. */
const disconnectTimeoutMs = 5_000;

/**
 * Takes a page from one identity to the next, always by way of none.
 *
 * Identity, source of API tokens and database change within one action, so that nobody ever finds
 * one account's token or file beside another's name. Changes take turns. The start that follows a
 * change is no part of its turn: one can log out while the service keeps silent.
 */
export class SessionTransitions {
  @observableRef accessor activeSession: ActiveSession | null = null;
  @observable accessor sessionToken: string | null = null;
  /**
   * The user whose unfinished work the page holds. It ends as they begin to leave. Whom the service has signed out was
   * not asked, and keeps it until somebody else enters.
   */
  @observable accessor ownerId: string | null = null;
  @observable accessor isLoading = true;
  @observableRef accessor startupError: Error | null = null;

  private run: SessionRun | null = null;
  private readonly changes = new Turns();
  /** An enter also waits for the start of the one before it, if that one's caller does. */
  private readonly enters = new Turns();

  constructor(private readonly runtime: AppRuntime) {}

  /** An identity is active, and not on its way out. */
  get isRunning(): boolean {
    return this.run?.isStopped === false;
  }

  enter(userId: string, { spaceId, awaitStart = true }: SessionEnterOptions) {
    const { accountGate, analytics } = this.runtime;
    return this.enters.take(async (): Promise<SessionEnterResult> => {
      analytics.capture("boot_perf:mobile.boot.session.doEnter.start", { hasAccountsStore: true });
      const report = bootStopwatch(analytics);
      const { result } = await this.changes.take(() => this.changeToUser(userId, spaceId));
      report("session.doEnter.synchronous", { awaitStart });
      if (typeof result === "string") return result;

      const started = result.finally(() => report("session.finalizeStart.done"));
      if (awaitStart) return started;
      started.then((outcome) => {
        // No caller is left who could offer to sign in again.
        if (outcome === "logged-out" && !this.activeSession) accountGate.startLogin(userId);
      }, logFailure("enter background startUserSession"));
      return "ok";
    });
  }

  async enterComputer(spaceId?: string): Promise<SessionEnterResult> {
    // It may have been offered before the daemon, which alone knows the computer, has come up.
    const identity = this.runtime.computer.loadComputerIdentity();
    const { isLate } = await waitAtMost(computerIdentityTimeoutMs, identity);
    if (isLate) return "no-computer";
    return (await this.changes.take(() => this.changeToComputer(spaceId))).result;
  }

  exit(): Promise<void> {
    return this.changes.take(() => this.leave());
  }

  /** Leaves a user's session, if another window has taken the account's token away. */
  exitIfSignedOut(userId: string): Promise<void> {
    return this.changes.take(async () => {
      if (this.userId === userId && !(await this.tryReadToken(userId))) await this.leave();
    });
  }

  /** The account's database stays, with whatever waits to be uploaded. */
  async signOutInvalidSession(): Promise<void> {
    const { run, userId, sessionToken } = this;
    if (!run || !userId) return;
    run.isRejected = true;
    await this.changes.take(async () => {
      const { accounts } = this.runtime;
      if (this.run === run) await this.leave();
      // Another window may have signed in anew.
      if ((await accounts.readToken(userId)) === sessionToken) await accounts.clearToken(userId);
    });
  }

  logOut(revokeComputer: boolean): Promise<void> {
    return this.changes.take(async () => {
      const { accountGate, accounts, auth, computer, files } = this.runtime;
      const { userId, sessionToken } = this;
      // A second sign-in to the same account has left a session of its own.
      const tokens = new Set([sessionToken, userId && (await this.tryReadToken(userId))]);
      await this.leave(() => this.clearDatabase());
      const signOuts = [...tokens].map((token) => auth.signOut(token));
      const signedOut = Promise.all(signOuts).catch(logFailure("server signOut"));
      await files.forgetDownloads();
      if (revokeComputer) {
        await signedOut;
        await computer.revokeMachineToken().catch(logFailure("revoke machine token"));
      }
      // Before the service has answered: the window may be closed long before a slow one does.
      if (userId) {
        accounts.detachUserFromWindow(userId);
        await accounts.clearToken(userId);
        await forgetUser(this.runtime, userId);
      }
      await signedOut;
      accountGate.reset();
      this.runtime.afterLogOut();
    });
  }

  @action setLoading(isLoading: boolean) {
    this.isLoading = isLoading;
  }

  @action setProfile(email: string, image: string | undefined) {
    const active = this.activeSession;
    if (active?.type !== "user" || (active.email === email && active.image === image)) return;
    this.activeSession = { ...active, email, image };
  }

  /** The runtime closes the database; the identity is remembered for the next start. */
  close() {
    void this.run?.stop();
    this.run = null;
  }

  private get userId(): string | null {
    return this.activeSession?.type === "user" ? this.activeSession.userId : null;
  }

  private get stored(): StoredSession {
    return new StoredSession(this.runtime.storage);
  }

  // ---- entering

  private async changeToUser(userId: string, spaceId?: string): Promise<Entry> {
    const { accounts, analytics, auth, platform, space } = this.runtime;
    const credentials = await this.findCredentials(userId);
    if (!credentials) return { result: "logged-out" };
    const { email, token } = credentials;
    if (this.userId === userId && this.isRunning) {
      runInAction(() => {
        this.sessionToken = token;
      });
      return { result: spaceId ? space.setCurrentSpace(spaceId).then(() => "ok") : "ok" };
    }

    await this.makeRoom();
    const result = runInAction(() => {
      this.sessionToken = token;
      const run = this.begin({ type: "user", userId, email });
      auth.configureUserAuth();
      return this.startUser(run, spaceId);
    });
    // Its failure reaches the caller later, unless the next steps fail before.
    result.catch(() => {});
    analytics.identify(userId, { email, platform });
    this.stored.writeUser({ id: userId, email });
    this.stored.writeLastActive({ type: "user", userId });
    await accounts.attachUserToWindow(userId);
    return { result };
  }

  private async findCredentials(userId: string): Promise<Credentials | null> {
    const { accounts } = this.runtime;
    const account = accounts.findById(userId);
    const token = await (account?.isLoggedIn
      ? accounts.readToken(userId)
      : this.tryReadToken(userId));
    if (!token) return null;
    if (account) return { userId, email: account.email, token };
    const cached = this.stored.readUser();
    return cached?.id === userId && cached.email ? { userId, email: cached.email, token } : null;
  }

  private async tryReadToken(userId: string): Promise<string | null> {
    const { accounts } = this.runtime;
    return (await accounts.readToken(userId).catch(logFailure("read account token"))) ?? null;
  }

  private async startUser(run: SessionRun, spaceId?: string): Promise<SessionEnterResult> {
    const { space } = this.runtime;
    const starting = run.start().catch((error) => this.failStart(run, error));
    await Promise.all([starting, this.openSpace(spaceId)]);
    if (run.isRejected) {
      // A request that was refused earlier may have ended the session already.
      await (this.run === run ? this.signOutInvalidSession() : this.changes.idle);
      return "logged-out";
    }
    // The local database may not have known the space yet.
    const isElsewhere = !run.isStopped && spaceId && spaceId !== space.currentSpaceId;
    if (isElsewhere) await space.setCurrentSpace(spaceId);
    return "ok";
  }

  @action private failStart(run: SessionRun, reason: unknown) {
    if (run.isStopped) return;
    const error = toError(reason);
    this.startupError = error;
    logFailure("enter startUserSession")(reason);
    console.error("[session] startUserSession:error", error.message);
  }

  private async changeToComputer(spaceId?: string): Promise<Entry> {
    const { accounts, computer, space } = this.runtime;
    if (!computer.hasMachineToken) return { result: "no-computer" };
    if (this.activeSession?.type === "computer" && this.isRunning) {
      const isElsewhere = spaceId && spaceId !== space.currentSpaceId;
      return { result: isElsewhere ? space.setCurrentSpace(spaceId).then(() => "ok") : "ok" };
    }

    await this.makeRoom();
    // Else its web pages would end when that user logs out elsewhere.
    await accounts.attachUserToWindow(null).catch(logFailure("detach window user"));
    this.stored.writeComputer();
    this.stored.writeLastActive({ type: "computer" });
    return runInAction(() => {
      const computerId = computer.deviceComputerId ?? "";
      const run = this.begin({ type: "computer", computerId });
      const spaces = computerId ? accounts.getComputerSpaces(computerId) : [];
      if (spaces.length > 0) computer.syncComputerSpaces(spaces);
      return { result: this.startComputer(run, spaceId) };
    });
  }

  private async startComputer(run: SessionRun, spaceId?: string): Promise<SessionEnterResult> {
    try {
      this.runtime.computer.configureComputerAuth();
      await Promise.all([run.start(), this.openSpace(spaceId)]);
    } catch (error) {
      return this.leaveFailedComputer(run, error);
    }
    return "ok";
  }

  /** An error screen would come back with every start; at the account gate one can do something else. */
  private async leaveFailedComputer(run: SessionRun, reason: unknown): Promise<SessionEnterResult> {
    if (run.isStopped) return "ok";
    logFailure("enter computer")(reason);
    // A spoilt file would fail again at each try, and nobody writes anything where a device works by itself.
    const release = isBrokenFile(toError(reason)) ? () => this.clearDatabase() : undefined;
    await this.changes.take(async () => {
      if (this.run === run) await this.leave(release);
    });
    return "no-computer";
  }

  private async makeRoom(): Promise<void> {
    if (!this.activeSession) return;
    this.setLoading(true);
    await this.leave().catch((error) => {
      this.setLoading(false);
      throw error;
    });
  }

  private begin(identity: ActiveSession): SessionRun {
    const onLateFailure = (error: unknown) => {
      if (identity.type === "user") return this.failStart(run, error);
      this.leaveFailedComputer(run, error).then((outcome) => {
        if (outcome === "no-computer") this.runtime.accountGate.failComputerHandoff();
      }, logFailure("leave computer"));
    };
    const run: SessionRun = new SessionRun(this.runtime, identity, onLateFailure);
    this.run = run;
    this.activeSession = identity;
    this.ownerId = this.userId;
    this.isLoading = false;
    return run;
  }

  private async openSpace(spaceId?: string): Promise<void> {
    const { space } = this.runtime;
    await (spaceId ? space.setCurrentSpace(spaceId) : space.rehydrate());
  }

  // ---- leaving

  private async leave(releaseDatabase = () => this.runtime.db.resetEngine()): Promise<void> {
    const { auth, db, instant, session, space, syncStatus, wallpaperGate } = this.runtime;
    if (!this.run?.isRejected) this.endWork();
    let hasOpened = !this.startupError;
    // After a stop that has failed, the second try goes past the step at fault.
    if (this.run && this.isRunning) {
      const { isLate } = await waitAtMost(disconnectTimeoutMs, this.run.stop());
      hasOpened &&= !isLate;
      if (this.userId) await this.forgetUser(hasOpened);
      else this.closeTabs();
    }
    // A database that has not opened would be tried once more for it.
    if (db.hasEngine && hasOpened) {
      const what = this.userId ? "disconnect sync" : "disconnect computer sync";
      // The line is given up on purpose; the user, who is still shown, is not to read "Offline".
      syncStatus.close();
      await waitAtMost(disconnectTimeoutMs, db.disconnect()).catch(logFailure(what));
    }
    this.stored.writeUser(null);
    this.stored.writeLastActive(null);
    await runInAction(() => {
      this.run = null;
      this.sessionToken = null;
      this.startupError = null;
      syncStatus.prepareForSessionTransition();
      space.prepareForSessionTransition();
      instant.clear();
      this.activeSession = null;
      auth.clearToken();
      session.dismissAuthModal();
      wallpaperGate.clearForceCreateSpaceScreen();
      return releaseDatabase();
    });
  }

  @action private endWork() {
    this.ownerId = null;
  }

  private closeTabs() {
    const { browser, panes, terminal } = this.runtime;
    panes.reset();
    browser.reset();
    terminal.hidePanel();
  }

  private clearDatabase(): Promise<void> {
    return this.runtime.db.disconnectAndClear().catch(logFailure("clear local db"));
  }

  /** Runs while the user is still active: the stores find their keys and their database by that. */
  private async forgetUser(hasOpened: boolean): Promise<void> {
    const { analytics, audio, computer, drive, session, space, unsent } = this.runtime;
    void unsent.flush();
    session.avatar.clear();
    space.reset();
    await computer.switchToMachineToken();
    analytics.reset();
    this.closeTabs();
    audio.close();
    if (!hasOpened) return;
    // Another window may have wiped the database already.
    const clearing = drive.cache.fs.clearAllLocalCaches();
    await waitAtMost(disconnectTimeoutMs, clearing).catch(() => {});
  }
}
