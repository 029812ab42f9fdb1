import {
  action,
  compareStructural,
  computed,
  computedStruct,
  observable,
  observableRef,
  reaction,
} from "mobx";
import type { SpaceSummary } from "../../types/accounts.ts";
import { type ActiveSession, actorIdOf } from "../../types/active-session.ts";
import type { AppRuntime } from "../app-runtime.ts";
import { Disposers } from "../ground/stores/disposers.ts";
import type { RuntimeModule } from "../ground/stores/runtime-module.ts";
import type { ProfileUser, SessionProfile } from "./auth/auth-client.ts";
import { restoreSession } from "./restore-session.ts";
import { SessionAvatar } from "./session-avatar.ts";
import { logFailure } from "./session-reports.ts";
import {
  type SessionEnterOptions,
  type SessionEnterResult,
  SessionTransitions,
} from "./session-transitions.ts";
import { StoredSession } from "./stored-session.ts";
import { sendWaitingWork, type WaitingWork } from "./waiting-work.ts";

/** The texts with which a feature asks for a sign-in. */
export interface AuthPrompt {
  title: string;
  subtitle: string;
  wide?: boolean;
}

/** Who the page works as: a user, this device's computer, or nobody. */
export class SessionStore implements RuntimeModule {
  readonly avatar: SessionAvatar;

  @observable accessor authModalVisible = false;
  @observableRef accessor authPrompt: AuthPrompt | null = null;

  private readonly transitions: SessionTransitions;
  private restoring: Promise<void> | null = null;
  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {
    this.avatar = new SessionAvatar(runtime);
    this.transitions = new SessionTransitions(runtime);
  }

  init(): Promise<void> {
    if (this.restoring) return this.restoring;
    this.disposers.dispose();
    const refreshProfile = () => void this.refreshProfile();
    this.disposers.add(
      this.followAccount(),
      // Whoever asked for the token may not tell anybody, and the page would go on and save nothing.
      this.runtime.auth.onRefused(() => {
        this.leaveEndedSession().catch(logFailure("leave ended session"));
      }),
      reaction(() => this.sessionToken, refreshProfile, { fireImmediately: true }),
      this.runtime.addNetworkListener?.(() => {}, refreshProfile) ?? null,
    );
    this.restoring = restoreSession(this.runtime, this.transitions).finally(() => {
      this.restoring = null;
    });
    return this.restoring;
  }

  close() {
    this.disposers.dispose();
    this.transitions.close();
  }

  // ---- who is active

  get activeSession(): ActiveSession | null {
    return this.transitions.activeSession;
  }

  /** Whose unfinished work the page holds: the user's, or that of one whom the service has signed out. */
  get ownerId(): string | null {
    return this.transitions.ownerId;
  }

  /** It is not yet known who the page works as, or the identity is changing. */
  get isLoading(): boolean {
    return this.transitions.isLoading;
  }

  /** Why the start of the active session failed. */
  get startupError(): Error | null {
    return this.transitions.startupError;
  }

  get sessionToken(): string | null {
    return this.transitions.sessionToken;
  }

  getSessionToken(): string | null {
    return this.sessionToken;
  }

  @computedStruct get user(): ProfileUser | null {
    const active = this.activeSession;
    if (active?.type !== "user") return null;
    return { id: active.userId, email: active.email, image: active.image };
  }

  @computed get isLoggedIn(): boolean {
    return Boolean(this.user?.email);
  }

  get isLoggedInAsUser(): boolean {
    return this.isLoggedIn;
  }

  @computed get isLoggedInAsComputer(): boolean {
    return this.activeSession?.type === "computer";
  }

  /** The window goes on as the device's computer, if need be once that has come up. */
  get isComputerWindow(): boolean {
    return this.isLoggedInAsComputer || new StoredSession(this.runtime.storage).isComputer;
  }

  @computed get hasActiveSession(): boolean {
    return this.activeSession !== null;
  }

  @computed get canAccessApp(): boolean {
    return this.isLoggedInAsUser || this.isLoggedInAsComputer;
  }

  // ---- entering and leaving

  /** Calls complete in their order. "ok" also without a network: sync then connects later. */
  enter(userId: string, options: SessionEnterOptions = {}): Promise<SessionEnterResult> {
    return this.transitions.enter(userId, options);
  }

  async enterComputer(spaceId?: string): Promise<SessionEnterResult> {
    return this.restoring ? "no-computer" : this.transitions.enterComputer(spaceId);
  }

  /** The account stays signed in on this device. */
  exit(): Promise<void> {
    return this.transitions.exit();
  }

  /** To be done before a log-out. Answers how much would be lost with it. */
  async sendWaitingWork(): Promise<WaitingWork> {
    const { activeSession } = this;
    if (!activeSession) return { messages: 0, changes: 0 };
    return sendWaitingWork(this.runtime, actorIdOf(activeSession));
  }

  /** Ends the session at the service too, and wipes its local database. */
  logOut({ revokeComputer = false } = {}): Promise<void> {
    return this.transitions.logOut(revokeComputer);
  }

  /** For whoever learns that the service no longer accepts the user's session. */
  signOutInvalidSession(): Promise<void> {
    return this.transitions.signOutInvalidSession();
  }

  /** What is unsent stays for the next sign-in, so the same account is asked for it at once. */
  private async leaveEndedSession(): Promise<void> {
    const { accountGate } = this.runtime;
    const userId = this.user?.id;
    await this.signOutInvalidSession();
    if (userId && !this.activeSession && accountGate.loginForUserId !== userId) {
      accountGate.startLogin(userId);
    }
  }

  /** The session of a user goes on. */
  async logOutComputer(): Promise<void> {
    if (this.activeSession?.type === "computer") await this.exit();
    await this.runtime.computer.revokeMachineToken().catch(logFailure("revoke machine token"));
  }

  /** Whether the app can be used; asks for a sign-in where it cannot. */
  @action requireAuth(prompt?: AuthPrompt): boolean {
    if (this.canAccessApp) return true;
    if (this.runtime.accountGate.fullscreenCoverVisible) return false;
    this.authPrompt = prompt ?? null;
    this.authModalVisible = true;
    return false;
  }

  @action dismissAuthModal() {
    this.authModalVisible = false;
    this.authPrompt = null;
  }

  // ---- the user's profile

  applyRemoteUserProfile({ user, isLoading, spaces }: SessionProfile) {
    if (user) void this.syncAuth(user, isLoading, spaces);
  }

  /** Takes over what the service says of the active user; of anybody else, nothing. */
  async syncAuth(profile: ProfileUser, isLoading = false, spaces?: SpaceSummary[]): Promise<void> {
    const { id, image } = profile;
    if (id !== this.user?.id || !this.transitions.isRunning) return;
    const email = profile.email ?? this.user.email ?? "";
    this.transitions.setProfile(email, image);
    if (isLoading) return;
    new StoredSession(this.runtime.storage).writeUser({ id, email, image });
    await Promise.all([spaces && this.rememberSpaces(id, spaces), this.resolveAvatar()]);
  }

  get avatarBlobUrl(): string | null {
    return this.avatar.blobUrl;
  }

  get avatarError(): string | null {
    return this.avatar.error;
  }

  resolveAvatar(): Promise<void> {
    return this.avatar.resolve();
  }

  updateAvatarWithStatus(file: Blob): Promise<void> {
    return this.avatar.updateWithStatus(file);
  }

  /** A log-out in another window ends the session here too. */
  private followAccount() {
    const { accounts } = this.runtime;
    return reaction(
      () => {
        const userId = this.user?.id;
        const isInDoubt = userId && accounts.isReady && !accounts.findById(userId)?.isLoggedIn;
        return isInDoubt ? { userId, isListed: Boolean(accounts.findById(userId)) } : null;
      },
      (doubt) => {
        if (doubt) this.transitions.exitIfSignedOut(doubt.userId).catch(logFailure("exit"));
      },
      { equals: compareStructural },
    );
  }

  private async refreshProfile(): Promise<void> {
    if (!this.sessionToken) return;
    await this.runtime.auth
      .fetchSessionProfile()
      .then((profile) => this.applyRemoteUserProfile(profile))
      .catch(logFailure("refresh session profile"));
  }

  /** Only the synced rows can tell that the last space has gone. */
  private async rememberSpaces(userId: string, spaces: SpaceSummary[]): Promise<void> {
    const { accounts } = this.runtime;
    if (spaces.length === 0 && accounts.findById(userId)?.spaces?.length) return;
    await accounts.updateSpaces(userId, spaces).catch(logFailure("update account spaces"));
  }
}
