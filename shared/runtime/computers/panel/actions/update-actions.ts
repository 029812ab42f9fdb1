/*
 * Carries out one update request for a computer, either a check that only looks or an install, and
 * reports it in toasts. `runUpdatePrimaryAction` marks the request on the computer's record, takes
 * one of two paths, and clears the mark when that path has ended. Both paths show a notice, send
 * their step through `post`, and turn the state that comes back into a result toast. `post` also
 * leaves that state on the record, where it stands until the synced row has caught up.
 */
import { t } from "@lingui/core/macro";
import { runInAction } from "mobx";
import type { AppRuntime } from "../../../app-runtime.ts";
import { readJsonResponse } from "../../../ground/api/responses.ts";
import { type ComputerUpdateState, readComputerUpdateState } from "../../list/update-state.ts";
import {
  type UpdateStep,
  updateResultToast,
  updateStartToastText,
} from "../../list/update-texts.ts";
import type { ComputerPanel } from "../computer-panel.ts";
import type { UpdateRequest } from "../computer-record.ts";
import { errorDetails, errorMessage } from "../friendly-errors.ts";

type UpdateKind = UpdateRequest["kind"];

/** There is something to read, and a button to press. */
const checkFailureMs = 7_000;

/** Looks for updates of a computer's programs, and has them installed. Toasts tell how it goes. */
export class UpdateActions {
  constructor(
    private readonly runtime: AppRuntime,
    private readonly panel: ComputerPanel,
  ) {}

  /** A computer that can't only look for updates gets the newest version at once. */
  async runUpdatePrimaryAction(
    computerId: string,
    label: string,
    { action, kind, canCheck }: UpdateRequest & { canCheck: boolean },
  ): Promise<void> {
    const record = this.panel.recordOf(computerId);
    const name = label || t`computer`;
    // Needs `runInAction`, as the second call comes after an `await`, where no action started
    // earlier is still in force.
    const setRequest = (request: UpdateRequest | null) =>
      runInAction(() => {
        record.updateRequest = request;
      });
    setRequest({ action, kind });
    if (action === "check" && canCheck) await this.checkUpdates(computerId, name, kind);
    else {
      // "download" stays as it is, and all else becomes "apply". So "check" with `canCheck` false
      // ends up here as "apply".
      const step = action === "download" ? action : "apply";
      await this.ensureLatestVersion(computerId, name, step, kind);
    }
    // Reached after a failure too, because both paths catch their errors and show them instead of
    // passing them on.
    setRequest(null);
  }

  /**
   * Sends the same `ensure-latest` for both steps; `step` only chooses the words of the toasts.
   */
  private async ensureLatestVersion(
    computerId: string,
    name: string,
    step: UpdateStep,
    kind: UpdateKind,
  ): Promise<void> {
    const { toast } = this.runtime;
    const notice = toast.info(updateStartToastText(step, name));
    try {
      const state = await this.post(computerId, "ensure-latest", kind);
      const result = updateResultToast(step, name, state);
      // `kind` of the result is the name of the toast method to call.
      toast[result.kind](result.message);
    } catch (error) {
      toast.error(t`Update failed: ${{ reason: errorMessage(error) }}`);
    } finally {
      toast.dismiss(notice);
    }
  }

  /**
   * A check can fail in two ways, with a state whose phase is "error" or with a thrown error, and
   * both end in `tellCheckFailed`. A phase other than "error" and "available" is told as up to
   * date.
   */
  private async checkUpdates(computerId: string, name: string, kind: UpdateKind): Promise<void> {
    const { toast } = this.runtime;
    const isDaemon = kind === "daemon";
    const notice = toast.info(
      isDaemon ? t`Checking daemon version…` : t`Checking ${name} for updates…`,
    );
    try {
      const state = await this.post(computerId, "check-updates", kind);
      if (state.phase === "error") this.tellCheckFailed(state.error);
      else if (state.phase === "available") toast.success(foundText(state, isDaemon));
      else toast.success(latestText(name, isDaemon));
    } catch (error) {
      this.tellCheckFailed(errorDetails(error));
    } finally {
      toast.dismiss(notice);
    }
  }

  /**
   * Throws when no space is open or the answer holds no readable state, so callers get a state or
   * an error, never null.
   */
  private async post(
    computerId: string,
    step: "check-updates" | "ensure-latest",
    kind: UpdateKind,
  ): Promise<ComputerUpdateState> {
    const { api, space } = this.runtime;
    const spaceId = space.currentSpaceId;
    // Without a text, as nobody knows what went wrong.
    if (!spaceId) throw new Error();
    const request = { param: { spaceId, computerId }, json: { kind } };
    const answer = api.rpc.post(`/spaces/:spaceId/computers/:computerId/${step}`, request);
    const { result } = await readJsonResponse<{ result?: { state?: unknown } }>(answer);
    const state = readComputerUpdateState(result?.state);
    // Comes before the test for null, so an unreadable answer also clears the state kept from an
    // earlier one.
    this.panel.recordOf(computerId).setUpdateState(state);
    if (!state) throw new Error();
    return state;
  }

  private tellCheckFailed(details: string | null) {
    const { toast } = this.runtime;
    const title = t`Tovane could not check for updates. Try again later.`;
    // So the service calls what it can't explain either.
    if (!details || details === "Unknown error") {
      toast.error(title);
      return;
    }
    // The details are not shown in the toast itself; they only go to the clipboard through its
    // button.
    toast.custom({
      type: "error",
      title,
      message: title,
      description: t`Copy the technical details if you need to share this with support.`,
      duration: checkFailureMs,
      actions: [{ id: "copy-details", label: t`Copy details`, copyText: details }],
    });
  }
}

function foundText({ availableVersion }: ComputerUpdateState, isDaemon: boolean): string {
  if (!availableVersion) return isDaemon ? t`Daemon update available` : t`Update available`;
  return isDaemon
    ? t`Daemon v${availableVersion} is available`
    : t`Update v${availableVersion} is available`;
}

function latestText(name: string, isDaemon: boolean): string {
  return isDaemon ? t`Daemon is already up to date` : t`${name} is already up to date`;
}
