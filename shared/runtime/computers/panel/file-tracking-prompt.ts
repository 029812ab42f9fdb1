/*
 * Holds the state of one question at a time and derives its texts and buttons from it.
 * `openPrompt` names the computer, `confirmPrompt` sends the request and records how it ended, and
 * the getters combine that with the file tracking status on the computer's record. A success
 * closes the question; a failure leaves it open, with a retry where one can help.
 */
import { t } from "@lingui/core/macro";
import { action, observable, observableRef, runInAction } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import {
  canEnableFileTracking,
  type FileTrackingStatus,
  fileTrackingReason,
} from "../list/file-tracking-status.ts";
import type { ComputerPanel } from "./computer-panel.ts";
import { errorDetails } from "./friendly-errors.ts";

/** The question whether to turn on file tracking on a computer. It stays open, with the reason, when that fails. */
export class FileTrackingPrompt {
  /**
   * Null while no question is open.
   */
  @observable accessor promptComputerId: string | null = null;
  /**
   * Left alone by `show`, so closing or switching the question does not allow a second request
   * while one is running.
   */
  @observable private accessor isSubmitting = false;
  /** The last try has not ended with file tracking on. */
  @observable private accessor isAttempted = false;
  /** Why the last try got no answer. */
  @observableRef private accessor attemptError: string | null = null;

  constructor(
    private readonly runtime: AppRuntime,
    private readonly panel: ComputerPanel,
  ) {}

  get isPromptOpen(): boolean {
    return this.promptComputerId !== null;
  }

  get isPromptBusy(): boolean {
    return this.isSubmitting;
  }

  get promptTitle(): string {
    return t`Turn on file tracking?`;
  }

  get promptDescription(): string {
    const body = this.status?.needsLocalApproval
      ? t`Tovane can restore files if the AI breaks something. Approve the system prompt on this Mac.`
      : t`Tovane can restore files if the AI breaks something.`;
    return this.reason ? `${body} ${this.reason}` : body;
  }

  /**
   * This button tries or closes: once no retry can help it reads "Close", and `confirmPrompt` then
   * does just that.
   */
  get promptPrimaryLabel(): string {
    if (this.isSubmitting) return t`Turning on…`;
    return this.canRetry ? t`Turn on` : t`Close`;
  }

  get promptCancelLabel(): string {
    return this.isAttempted ? t`Close` : t`Not now`;
  }

  /**
   * Hidden when the primary button already closes, as there would be two that do the same.
   */
  get showPromptCancel(): boolean {
    return this.canRetry;
  }

  /**
   * After a try without an answer, the status on the record may stem from an earlier one, so a
   * denial found there is not counted.
   */
  get promptSecondaryLabel(): string | undefined {
    const isDenied = this.status?.failure === "approval-denied";
    return this.isAttempted && !this.attemptError && isDenied
      ? t`Open Full Disk Access`
      : undefined;
  }

  openPrompt(computerId: string) {
    this.show(computerId);
  }

  closePrompt() {
    this.show(null);
  }

  async confirmPrompt(): Promise<void> {
    const { promptComputerId } = this;
    if (!promptComputerId || this.isSubmitting) return;
    if (!this.canRetry) return this.closePrompt();
    this.begin();
    const { fileTracking } = this.panel.actions;
    // Both handlers return an outcome, so a rejection also reaches the code below and
    // `isSubmitting` is reset.
    const outcome = await fileTracking.enableFileTracking(promptComputerId).then(
      (status) => ({ isOn: status?.state === "enabled", error: null }),
      (error) => ({ isOn: false, error: errorDetails(error) ?? t`This computer didn't answer.` }),
    );
    runInAction(() => {
      // Has to come before the return below, or the question for another computer would stay busy.
      this.isSubmitting = false;
      // Another computer's question may be open by now.
      if (this.promptComputerId !== promptComputerId) return;
      this.isAttempted = !outcome.isOn;
      this.attemptError = outcome.error;
      if (outcome.isOn) this.promptComputerId = null;
    });
    if (outcome.isOn) this.runtime.toast.success(t`File tracking is on`);
  }

  /** The settings of the computer itself, which may stand elsewhere. */
  async openApprovalSettings(): Promise<void> {
    const { promptComputerId } = this;
    if (!promptComputerId) return;
    const { computer } = this.runtime;
    await computer
      .deviceRpc(promptComputerId, "desktop.openFullDiskAccessSettings")
      .catch(() => {});
  }

  @action private show(computerId: string | null) {
    this.promptComputerId = computerId;
    this.isAttempted = false;
    this.attemptError = null;
  }

  /**
   * Keeps `isAttempted`, so the label for cancelling does not fall back to "Not now" during a
   * second try.
   */
  @action private begin() {
    this.isSubmitting = true;
    this.attemptError = null;
  }

  private get status(): FileTrackingStatus | null {
    const { promptComputerId, panel } = this;
    return promptComputerId ? panel.recordOf(promptComputerId).fileTrackingStatus : null;
  }

  private get reason(): string | null {
    if (!this.isAttempted) return null;
    return this.attemptError ?? fileTrackingReason(this.status);
  }

  /** Another try can help. */
  private get canRetry(): boolean {
    // A first try is open to everyone, and one without an answer may be repeated. After an answer
    // the status decides: "unavailable" leaves only "Close".
    return !this.isAttempted || this.attemptError !== null || canEnableFileTracking(this.status);
  }
}
