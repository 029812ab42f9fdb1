import type { Clock } from "../../clock.ts";
import {
  type Build,
  type LocalBootAction,
  localBootRecoveryAction,
  localRecoveryEnabled,
} from "./recovery-rules.ts";

export interface SupervisedPage {
  getRootHasContent(): Promise<boolean>;
  /** Whether the server of the page answers. */
  probeNetwork(): Promise<boolean>;
  reload(): void;
  showError(): void;
}

const initialDelayMs = 10_000;
const pollDelayMs = 1000;
const deadlineMs = 30_000;

/** A server that restarts may answer once and be gone again. */
const readyAfterChecks = 2;

/** In a developer's build, catches a document that has loaded while its scripts have not. */
export class LocalShellBootSupervisor {
  private retryCount = 0;
  private networkReadyChecks = 0;
  /** When the first document of this attempt had loaded; a reload does not move the deadline. */
  private startedAt: number | null = null;
  private cancelCheck = () => {};
  private checking: Promise<LocalBootAction> | null = null;
  private isOn: boolean;

  constructor(
    private readonly build: Build,
    private readonly page: SupervisedPage,
    private readonly clock: Clock,
  ) {
    this.isOn = localRecoveryEnabled(build);
  }

  close() {
    this.isOn = false;
    this.cancelCheck();
  }

  onNavigationStarted() {
    this.cancelCheck();
  }

  onDocumentLoaded() {
    this.startedAt ??= this.clock.now;
    this.scheduleCheck(initialDelayMs);
  }

  async checkNow(deadlineReached = false): Promise<LocalBootAction> {
    if (!this.isOn) return "done";
    this.checking ??= this.check(deadlineReached).finally(() => {
      this.checking = null;
    });
    return this.checking;
  }

  private scheduleCheck(delayMs: number) {
    this.cancelCheck();
    if (!this.isOn) return;
    this.cancelCheck = this.clock.after(delayMs, async () => {
      const isLate = this.startedAt !== null && this.clock.now - this.startedAt >= deadlineMs;
      if ((await this.checkNow(isLate)) === "wait") this.scheduleCheck(pollDelayMs);
    });
  }

  private async check(deadlineReached: boolean): Promise<LocalBootAction> {
    if (await this.page.getRootHasContent().catch(() => false)) {
      this.retryCount = 0;
      this.networkReadyChecks = 0;
      this.startedAt = null;
      return "done";
    }
    const isAnswered = await this.page.probeNetwork().catch(() => false);
    // The window may have closed meanwhile.
    if (!this.isOn) return "done";
    this.networkReadyChecks = isAnswered ? this.networkReadyChecks + 1 : 0;
    const action = localBootRecoveryAction({
      ...this.build,
      rootHasContent: false,
      networkReady: this.networkReadyChecks >= readyAfterChecks,
      retryCount: this.retryCount,
      deadlineReached,
    });
    if (action === "reload") {
      this.retryCount++;
      this.networkReadyChecks = 0;
      this.page.reload();
    }
    if (action === "show-error") this.page.showError();
    return action;
  }
}
