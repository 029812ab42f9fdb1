import { t } from "@lingui/core/macro";
import { action, computed, observable, observableRef, reaction, runInAction } from "mobx";
import { listBelow } from "../../../list-below.ts";
import { toError } from "../../../to-error.ts";
import type { AccountSummary, SpaceSummary } from "../../../types/accounts.ts";
import { hasLosses, noLosses } from "../../../types/shell-dialogs.ts";
import type { SignInResult } from "../../../types/sign-in.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { takeFirstWords } from "../../ground/page/take-first-words.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import { forgetUser } from "../forget-user.ts";
import { lookUpDeviceSpaceLabels } from "./device-space-labels.ts";
import { SpaceMenu } from "./space-menu.ts";

export type AccountGateView = "picker" | "login" | "device";

/** Covers the frame in which the picker has gone and the session's own screen is not yet drawn. */
const coverHoldMs = 16;

/** Where the user chooses whom a window belongs to, and hands the window over to that session. */
export class AccountGateStore implements RuntimeModule {
  readonly spaceMenu = new SpaceMenu(this);

  @observable accessor view: AccountGateView = "picker";
  /** The account that signs in again; null for a new one. */
  @observable accessor loginForUserId: string | null = null;
  /** The user asked for the gate, or a handoff failed. Without a session it shows anyway. */
  @observable accessor open = false;
  /** A handoff to a session is running. */
  @observable accessor completing = false;
  @observable accessor handoffError: string | null = null;
  /** Follows `fullscreenPickerVisible`, and goes a frame later. */
  @observable accessor coverVisible = false;
  /** For the device view: the space of a terminal, desktop or browser tab by its id. */
  @observableRef accessor deviceSpaceLabels: ReadonlyMap<string, string> = new Map();

  /**
   * Somebody may be writing in the shell of a window that is nobody's. So a choice that comes later, from the daemon or
   * another window, waits until the gate is asked for.
   */
  @observable private accessor isShellInUse = false;

  private readonly disposers = new Disposers();
  private coverTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(readonly runtime: AppRuntime) {}

  init() {
    this.disposers.dispose();
    this.disposers.add(
      reaction(
        () => this.fullscreenPickerVisible,
        (isVisible) => this.syncCoverVisibility(isVisible),
        { fireImmediately: true },
      ),
      reaction(
        () => this.isNobodys && (this.isShellInUse || !this.fullscreenCoverVisible),
        (isInUse) => this.setShellInUse(isInUse),
        { fireImmediately: true },
      ),
    );
  }

  close() {
    this.disposers.dispose();
    clearTimeout(this.coverTimer);
    this.setCoverVisible(false);
  }

  @computed get hasAccounts(): boolean {
    return this.runtime.accounts.accounts.length > 0;
  }

  @computed get hasPickerChoices(): boolean {
    const { computer } = this.runtime;
    return this.hasAccounts || computer.hasMachineToken || computer.hasSignedOutLinkedComputer;
  }

  @computed get showLogin(): boolean {
    return this.view === "login" || (!this.hasPickerChoices && this.view !== "device");
  }

  @computed get fullscreenPickerVisible(): boolean {
    if (this.completing) return false;
    if (this.open) return true;
    const { session, hasSignedOutShell } = this.runtime;
    if (!this.isNobodys || session.authModalVisible || this.isShellInUse) return false;
    return this.hasPickerChoices || !hasSignedOutShell;
  }

  @computed get fullscreenCoverVisible(): boolean {
    const coversHandoff = this.completing && !this.runtime.session.authModalVisible;
    return coversHandoff || this.fullscreenPickerVisible || this.coverVisible;
  }

  get fullscreenCardVisible(): boolean {
    return this.fullscreenPickerVisible;
  }

  private get isNobodys(): boolean {
    const { session } = this.runtime;
    return !session.isLoading && !session.activeSession;
  }

  /** The account in use has a live list; the others have the one from their last use. */
  spacesForAccount(account: AccountSummary): readonly SpaceSummary[] {
    const { session, space } = this.runtime;
    const isLive =
      session.user?.id === account.id && (space.spaces.length > 0 || space.spacesReady);
    return isLive ? space.spaces : (account.spaces ?? []);
  }

  @action show() {
    this.hide();
    this.open = true;
  }

  @action hide() {
    this.runtime.authFlow.leaveProvider();
    this.open = false;
    this.handoffError = null;
    this.turnToPicker();
  }

  @action showDevice() {
    this.open = true;
    this.view = "device";
    void lookUpDeviceSpaceLabels(this.runtime).then(
      action((labels) => {
        this.deviceSpaceLabels = labels;
      }),
    );
  }

  @action startLogin(userId?: string) {
    const { accounts, authFlow } = this.runtime;
    this.open = true;
    this.loginForUserId = userId ?? null;
    this.view = "login";
    authFlow.reset();
    if (userId) authFlow.setEmail(accounts.findById(userId)?.email ?? "");
  }

  @action back() {
    if (this.view === "device") {
      this.view = "picker";
      return;
    }
    this.turnToPicker();
    this.runtime.authFlow.reset();
  }

  @action reset() {
    this.hide();
    this.completing = false;
    this.runtime.authFlow.reset();
  }

  /** A failure is shown by the form, and reaches the caller too. */
  async finishLogin(): Promise<void> {
    const { authFlow } = this.runtime;
    if (!authFlow.code) return;
    try {
      await this.finishSignIn(() => authFlow.verifyCode());
    } catch (error) {
      console.error("[accountGate] finishLogin:error", toError(error).message);
      throw error;
    }
  }

  finishGoogleLogin(): Promise<void> {
    return this.finishSignIn(() => this.runtime.authFlow.signInWithGoogle());
  }

  finishAppleLogin(): Promise<void> {
    return this.finishSignIn(() => this.runtime.authFlow.signInWithApple());
  }

  /**
   * The window's web pages and uploads end when it goes over to another account, or to the device. Another space of the
   * same account, or a new one (null), ends only what is typed for this one, such as a secret.
   */
  async mayEndPages(
    nextUserId?: string,
    nextSpaceId: string | null = this.runtime.space.currentSpaceId,
  ): Promise<boolean> {
    const { runtime } = this;
    const { session, space } = runtime;
    const isSameUser = session.user?.id === nextUserId;
    if (isSameUser && nextSpaceId === space.currentSpaceId) return true;
    const losses = isSameUser
      ? { ...noLosses, typedPages: runtime.unstoredWork }
      : await runtime.listLosses();
    if (!hasLosses(losses)) return true;
    const { typedPages, uploads } = losses;
    const lists = [
      typedPages.length > 0 &&
        listBelow(t`What you have typed in these pages may be lost:`, typedPages),
      uploads.length > 0 && listBelow(t`These files would not arrive in the drive:`, uploads),
    ];
    return runtime.confirm({
      title: typedPages.length > 0 ? t`Leave these pages?` : t`End these uploads?`,
      description: lists.filter(Boolean).join("\n"),
      confirmLabel: t`Leave`,
    });
  }

  /** Hands the window to an account. Where that fails the gate opens again, and tells why. */
  async complete(userId: string, spaceId?: string): Promise<void> {
    const { logger, session } = this.runtime;
    this.beginHandoff();
    session.dismissAuthModal();
    try {
      if (!(await this.mayEndPages(userId, spaceId))) return this.turnToPicker();
      const result = await session.enter(userId, { spaceId });
      if (result === "logged-out") this.startLogin(userId);
      else this.turnToPicker();
    } catch (error) {
      logger.error("account-gate", "session handoff failed", error);
      this.failHandoff(t`Could not open this space. Try again.`);
    } finally {
      this.endHandoff();
    }
  }

  async startCreateSpace(userId: string): Promise<void> {
    await this.complete(userId);
    const { session, shell, wallpaperGate } = this.runtime;
    // After a failed handoff the space would be made for whoever is signed in.
    if (session.user?.id !== userId) return;
    runInAction(() => {
      wallpaperGate.setForceCreateSpaceScreen(true);
      shell.setCreateSpaceName("");
      shell.clearCreateSpaceError();
    });
  }

  enterComputerMode(): Promise<void> {
    return this.completeComputerHandoff(async () =>
      (await this.mayEndPages()) ? this.runtime.session.enterComputer() : "stayed",
    );
  }

  async completeComputerHandoff(enter: () => Promise<string>): Promise<void> {
    runInAction(() => {
      this.beginHandoff();
      this.turnToPicker();
    });
    try {
      if ((await enter()) === "no-computer") this.failComputerHandoff();
    } catch (error) {
      this.runtime.logger.error("account-gate", "computer handoff failed", error);
      this.failComputerHandoff();
    } finally {
      this.endHandoff();
    }
  }

  /** Also for a computer's session that was to go on by itself. */
  failComputerHandoff() {
    this.failHandoff(t`Could not open this computer. Try again.`);
  }

  async logOutAccount(userId: string, options?: { revokeComputer?: boolean }): Promise<void> {
    if (await this.enterToLogOut(userId)) await this.runtime.session.logOut(options);
  }

  /**
   * Only the session in use can send what waits, be logged out and have its data wiped, so another is entered
   * before. False when it has already ended.
   */
  async enterToLogOut(userId: string): Promise<boolean> {
    const { session } = this.runtime;
    if (session.user?.id === userId) return true;
    // Keeps that account's screen covered meanwhile.
    this.show();
    // Its data must go whatever the service says of its session, and however late.
    return (await session.enter(userId, { awaitStart: false })) !== "logged-out";
  }

  disconnectComputer() {
    void this.runtime.session.logOutComputer();
  }

  removeAccount(userId: string) {
    this.runtime.accounts.removeAndWipe(userId).catch((error) => {
      this.runtime.logger.error("account-gate", "account data not deleted", error);
    });
    void forgetUser(this.runtime, userId);
  }

  @action setCoverVisible(isVisible: boolean) {
    this.coverVisible = isVisible;
  }

  syncCoverVisibility(isVisible: boolean) {
    clearTimeout(this.coverTimer);
    if (isVisible) this.setCoverVisible(true);
    else this.coverTimer = setTimeout(() => this.setCoverVisible(false), coverHoldMs);
  }

  @action private setShellInUse(isInUse: boolean) {
    this.isShellInUse = isInUse;
  }

  private async finishSignIn(signIn: () => Promise<SignInResult | null>): Promise<void> {
    // The first account that is saved would turn the card to the picker just before it goes.
    runInAction(() => {
      this.view = "login";
    });
    const { panes, session } = this.runtime;
    const userIdBefore = session.user?.id;
    const result = await signIn();
    if (!result) return;
    await this.complete(result.user.id);
    // No message box comes anew for what was typed after the code.
    if (result.user.id === userIdBefore)
      takeFirstWords((words) => panes.chat.shownInput?.typeOn(words));
    // A session that was refused at once has brought the form back, with its address.
    if (this.view !== "login") this.runtime.authFlow.reset();
  }

  @action private turnToPicker() {
    this.view = "picker";
    this.loginForUserId = null;
  }

  @action private beginHandoff() {
    this.completing = true;
    this.open = false;
    this.handoffError = null;
  }

  @action private failHandoff(message: string) {
    this.show();
    this.handoffError = message;
  }

  @action private endHandoff() {
    this.completing = false;
  }
}
