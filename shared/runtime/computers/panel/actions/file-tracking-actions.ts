/*
 * Turns the tracking of changed files on or off on one computer by calling that computer, and puts
 * the status it answers into its panel record. Reads and changes alike run inside `loading`, which
 * raises a flag on the record for as long as they take, and both store what they learn through
 * `keep`. They differ in failure: a read turns a failed call into a null status, while a change
 * lets it through. Turning on and turning off therefore catch it, tell it in a toast and read the
 * status anew.
 */
import { t } from "@lingui/core/macro";
import { runInAction } from "mobx";
import type { AppRuntime } from "../../../app-runtime.ts";
import {
  type FileTrackingStatus,
  fileTrackingReason,
  parseFileTrackingStatus,
} from "../../list/file-tracking-status.ts";
import type { ComputerPanel } from "../computer-panel.ts";
import { errorMessage } from "../friendly-errors.ts";

/** Its system may ask the user first. */
const changeLimitMs = 180_000;

/** Has a computer keep what the agent changes. How that stands lies in its record. */
export class FileTrackingActions {
  constructor(
    private readonly runtime: AppRuntime,
    private readonly panel: ComputerPanel,
  ) {}

  /** Asks the computer unless its answer is known or on its way. */
  ensureFileTrackingStatus(computerId: string) {
    const { fileTrackingStatus, isFileTrackingLoading } = this.panel.recordOf(computerId);
    // A failed read leaves null in the record, so the next call asks again. A status once kept
    // stops further asking from here.
    if (!fileTrackingStatus && !isFileTrackingLoading) {
      void this.refreshFileTrackingStatus(computerId);
    }
  }

  /** Null when the computer does not answer. */
  refreshFileTrackingStatus(computerId: string): Promise<FileTrackingStatus | null> {
    return this.loading(computerId, () => this.readStatus(computerId));
  }

  /** Fails when the computer does not answer. */
  enableFileTracking(computerId: string): Promise<FileTrackingStatus | null> {
    return this.loading(computerId, () => this.change(computerId, "checkpoints.enable"));
  }

  /** Tells in a toast what has come of it. */
  async turnOnFileTracking(computerId: string): Promise<void> {
    const { toast } = this.runtime;
    try {
      const status = await this.enableFileTracking(computerId);
      // A call that went through can still answer with a state other than "enabled", so the state
      // decides which toast comes, not the lack of an error.
      if (status?.state === "enabled") toast.success(t`File tracking is on`);
      else toast.error(fileTrackingReason(status) ?? t`Couldn't turn on file tracking`);
    } catch (error) {
      toast.error(t`Couldn't turn on file tracking: ${{ reason: errorMessage(error) }}`);
      // The record still holds the status from before the attempt, so the computer is asked where
      // it stands now. A failed call in this read becomes null and does not throw a second time.
      await this.refreshFileTrackingStatus(computerId);
    }
  }

  async disableFileTracking(computerId: string): Promise<void> {
    try {
      await this.loading(computerId, () => this.change(computerId, "checkpoints.disable"));
    } catch (error) {
      this.runtime.toast.error(
        t`Couldn't turn off file tracking: ${{ reason: errorMessage(error) }}`,
      );
      await this.refreshFileTrackingStatus(computerId);
    }
  }

  private async change(
    computerId: string,
    method: "checkpoints.enable" | "checkpoints.disable",
  ): Promise<FileTrackingStatus | null> {
    const { computer } = this.runtime;
    const answer = await computer.deviceRpc(computerId, method, {}, changeLimitMs);
    const status = parseFileTrackingStatus(answer);
    // An answer that can't be read as a status doesn't overwrite the record with null. The status
    // is asked for separately, still within the same loading span.
    return status ? this.keep(computerId, status) : this.readStatus(computerId);
  }

  private async readStatus(computerId: string): Promise<FileTrackingStatus | null> {
    const answer = this.runtime.computer.deviceRpc(computerId, "checkpoints.status");
    return this.keep(computerId, parseFileTrackingStatus(await answer.catch(() => null)));
  }

  private keep(computerId: string, status: FileTrackingStatus | null): FileTrackingStatus | null {
    runInAction(() => {
      this.panel.recordOf(computerId).fileTrackingStatus = status;
    });
    return status;
  }

  private async loading<Result>(computerId: string, run: () => Promise<Result>): Promise<Result> {
    const record = this.panel.recordOf(computerId);
    const setLoading = (isLoading: boolean) =>
      runInAction(() => {
        record.isFileTrackingLoading = isLoading;
      });
    // The flag goes up before `run` starts and before anything is awaited, so two calls of
    // `ensureFileTrackingStatus` in a row send one request. It goes down on failure too, and the
    // caller still gets the result or the error of `run`.
    setLoading(true);
    return run().finally(() => setLoading(false));
  }
}
