/*
 * Condenses session, sync, space and account gate into one state that says which screen to show,
 * and limits how long a start may take. A reaction to that state remembers who has seen the shell
 * and starts or stops three timers. When a timer runs out it sets an observable that the state
 * reads, so the state is computed anew and the reaction runs again. A second reaction reports each
 * change of mode to analytics. `close` ends both reactions and the timers, and `init` may follow
 * it.
 */
import { msg } from "@lingui/core/macro";
import { action, computed, computedStruct, observable, reaction } from "mobx";
import { type MessageDescriptor, translate } from "../../../locale/i18n.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import { Timer } from "../../ground/stores/timer.ts";
import {
  type BootGateDiagnostics,
  type BootGateMode,
  type BootGateScreen,
  type BootGateState,
  bootGateState,
  isLoadingMode,
} from "./boot-gate-state.ts";
import { syncErrorText } from "./sync-error-text.ts";

const syncTimeoutMs = 90_000;
/** Most starts are over sooner, and show no text at all. */
const titleRevealMs = 3_000;
/** A large database opens sooner. */
const databaseHeldMs = 20_000;

/** Decides which screen the window shows, and gives up on a start that takes too long. */
export class WallpaperGateStore implements RuntimeModule {
  /**
   * Kept untranslated until `state` is computed, where it goes before a download error of the sync
   * engine.
   */
  @observable private accessor timeoutError: MessageDescriptor | null = null;
  @observable private accessor titleRevealed = false;
  @observable private accessor mayDatabaseBeHeld = false;
  /** The user who has seen the shell in this page. */
  @observable private accessor presentedUserId: string | null = null;
  @observable private accessor forceCreateSpaceScreen = false;

  private readonly syncTimeout = new Timer();
  private readonly titleReveal = new Timer();
  private readonly databaseWait = new Timer();
  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {}

  init() {
    // A repeated `init` would otherwise leave two sets of reactions running.
    this.disposers.dispose();
    this.disposers.add(
      reaction(
        () => this.state,
        (state) => {
          // Runs for any change in the state, its diagnostics included, so both calls must bear
          // being repeated while the screen stays the same.
          this.rememberPresentation(state);
          this.manageTimeouts(state);
        },
        { fireImmediately: true },
      ),
      reaction(
        () => this.mode,
        () => this.reportMode(),
        { fireImmediately: true },
      ),
    );
  }

  @action close() {
    this.disposers.dispose();
    this.clearSyncTimeout();
    this.clearTitleReveal();
    this.clearDatabaseWait();
    this.forceCreateSpaceScreen = false;
  }

  /**
   * Compared by structure: a new object with equal contents does not wake the reactions, which
   * lets the loop through the timers' flags come to rest.
   */
  @computedStruct get state(): BootGateState {
    const { accountGate, session, syncStatus, thread } = this.runtime;
    const { downloadError } = syncStatus;
    // Compared by id, so a reload of the thread list does not hide the shell from a user who has
    // seen it, while another user still waits for the list.
    const wasPresented = this.presentedUserId !== null && this.presentedUserId === session.user?.id;
    return bootGateState({
      diagnostics: this.diagnostics,
      accountGate,
      computerSessionStarted: session.isLoggedInAsComputer,
      authModalVisible: session.authModalVisible,
      createSpaceForced: this.forceCreateSpaceScreen,
      awaitsThreadList: !wasPresented && thread.list.showLoadingState,
      blockingError: this.timeoutError
        ? translate(this.timeoutError)
        : downloadError && syncErrorText(downloadError.message),
      titleRevealed: this.titleRevealed,
      mayDatabaseBeHeld: this.mayDatabaseBeHeld,
    });
  }

  @computed get mode(): BootGateMode {
    return this.state.mode;
  }

  @computed get screen(): BootGateScreen {
    return this.state.screen;
  }

  @computed get shellInteractive(): boolean {
    return this.screen === "shell";
  }

  @action retry() {
    // Takes the error away at once, so the screen can go back to loading before anything has been
    // answered.
    this.clearSyncTimeout();
    // Without a token sync would fail at once, and the next one may be a minute away.
    this.runtime.auth.retryNow();
    // A failure comes back as the status's download error.
    this.runtime.db.reconnect().catch(() => {});
    // Needed when the error came from the engine: clearing the timeout then changes nothing in the
    // state, and no reaction would start the clock.
    this.startSyncTimeout();
  }

  @action setForceCreateSpaceScreen(isForced: boolean) {
    this.forceCreateSpaceScreen = isForced;
  }

  clearForceCreateSpaceScreen() {
    this.setForceCreateSpaceScreen(false);
  }

  /**
   * Read within `state`, which thereby follows every observable used here. The membership counts
   * only in a user's session; otherwise it is "unknown".
   */
  private get diagnostics(): BootGateDiagnostics {
    const { session, syncStatus, space } = this.runtime;
    const activeSessionType = session.activeSession?.type ?? null;
    return {
      sessionLoading: session.isLoading,
      hasActiveSession: session.hasActiveSession,
      activeSessionType,
      syncLocalReady: syncStatus.localReady,
      syncHasSynced: syncStatus.hasSynced,
      syncFirstPrioritySynced: syncStatus.firstPrioritySynced,
      syncReadyForUI: syncStatus.readyForUI,
      spacesReady: space.spacesReady,
      hasSpaces: space.hasSpaces,
      currentSpaceId: space.currentSpaceId,
      membershipState: activeSessionType === "user" ? space.membershipState : "unknown",
    };
  }

  private rememberPresentation({ screen }: BootGateState) {
    const active = this.runtime.session.activeSession;
    // Signing out forgets the user, so even the same one waits for the thread list next time. A
    // computer's session leaves the memory as it is.
    if (!active) this.presentedUserId = null;
    else if (active.type === "user" && screen === "shell") this.presentedUserId = active.userId;
  }

  private manageTimeouts(state: BootGateState) {
    const { mode, blocksShell, accountGateVisible, isOpeningDatabase } = state;
    // Also drops an error already shown, so a space that opens late still gets through. While the
    // database opens the clock stands still, and the full 90 s follow.
    if (!blocksShell || isOpeningDatabase) this.clearSyncTimeout();
    if (!isOpeningDatabase) this.clearDatabaseWait();
    else if (this.runtime.platform === "web") {
      this.databaseWait.start(databaseHeldMs, () => {
        this.mayDatabaseBeHeld = true;
      });
    }
    // Any screen that is not loading resets the title, while a change between loading screens lets
    // its 3 s run on.
    if (!isLoadingMode(mode)) return this.clearTitleReveal();
    if (!accountGateVisible && !isOpeningDatabase) this.startSyncTimeout();
    if (this.titleRevealed) return;
    this.titleReveal.start(titleRevealMs, () => {
      this.titleRevealed = true;
    });
  }

  private startSyncTimeout() {
    // Called again at each change of state; a timer that is already running keeps its deadline, so
    // progress from sync to spaces does not prolong the 90 s.
    this.syncTimeout.start(syncTimeoutMs, () => {
      if (!this.state.blocksShell) return;
      // The space is blamed only when the first sync is done and the gate still waits for spaces.
      // In any other mode the message speaks of sync.
      const isSpaceAtFault =
        this.mode === "waiting-for-spaces" && this.runtime.syncStatus.firstPrioritySynced;
      this.timeoutError = isSpaceAtFault
        ? msg`This space is taking too long to open. It may still be loading or unreachable`
        : msg`Sync is taking too long. The service may be unreachable`;
    });
  }

  private clearSyncTimeout() {
    this.syncTimeout.stop();
    this.timeoutError = null;
  }

  private clearTitleReveal() {
    this.titleReveal.stop();
    this.titleRevealed = false;
  }

  private clearDatabaseWait() {
    this.databaseWait.stop();
    this.mayDatabaseBeHeld = false;
  }

  private reportMode() {
    const { mode, diagnostics } = this.state;
    // Takes three fields out of what is sent. The rest is as it stood when the mode changed; later
    // changes within the same mode are not reported.
    const { sessionLoading, hasActiveSession, syncReadyForUI, ...reported } = diagnostics;
    this.runtime.analytics.capture("boot_gate:mode", { mode, ...reported });
  }
}
