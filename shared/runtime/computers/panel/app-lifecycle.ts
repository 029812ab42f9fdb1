/*
 * Shows the state of the desktop app per computer and asks for it to be opened or closed. A
 * request is kept in `requests` from the click until the computer reports another state, the call
 * fails, the limit passes or the panel closes. Meanwhile `stateFor` and `rowActionsFor` answer
 * from the request, and otherwise from the synced row through `reportedState`.
 */
import { t } from "@lingui/core/macro";
import { action, observable, when } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import { readJsonResponse } from "../../ground/api/responses.ts";
import { errorMessage } from "./friendly-errors.ts";

/**
 * Also the values accepted from the row: `reportedState` turns any other into null, which leaves
 * the row without a button.
 */
const states = ["open", "starting", "closed", "crash-looping"] as const;

export type AppLifecycleState = (typeof states)[number];

/** The button of the app's row. */
export interface AppLifecycleAction {
  label: string;
  action: "open" | "close";
  disabled: boolean;
}

/** An app that crashes at once may never report another state. */
const requestLimitMs = 60_000;

/** Opens and closes the desktop app on computers that tell how it stands there. */
export class AppLifecycle {
  /** What has been asked of a computer, until it reports another state than it had then. */
  private readonly requests = observable.map<string, "open" | "close">();
  private readonly closing = new AbortController();

  constructor(private readonly runtime: AppRuntime) {}

  /**
   * Ends the waits in `request`, which then remove their entries. The signal stays aborted, so
   * this is for the end of the panel only.
   */
  close() {
    this.closing.abort();
  }

  /** Null for a computer that does not tell. */
  stateFor(computerId: string): AppLifecycleState | null {
    const request = this.requests.get(computerId);
    // Shows the outcome hoped for: a row that still says "open" reads "closed" while a request to
    // close is pending.
    if (request) return request === "open" ? "starting" : "closed";
    return this.reportedState(computerId);
  }

  canControl(computerId: string): boolean {
    return this.stateFor(computerId) !== null;
  }

  rowActionsFor(computerId: string): AppLifecycleAction | null {
    const request = this.requests.get(computerId);
    if (request === "open") return { label: t`Opening app…`, action: "open", disabled: true };
    if (request === "close") return { label: t`Closing app…`, action: "close", disabled: true };
    switch (this.reportedState(computerId)) {
      case "open":
        return { label: t`Close app`, action: "close", disabled: false };
      case "closed":
        return { label: t`Open app`, action: "open", disabled: false };
      case "crash-looping":
        return { label: t`Retry`, action: "open", disabled: false };
      case "starting":
        return { label: t`Starting…`, action: "open", disabled: true };
      default:
        return null;
    }
  }

  openApp(computerId: string): Promise<void> {
    return this.request(computerId, "open");
  }

  closeApp(computerId: string): Promise<void> {
    return this.request(computerId, "close");
  }

  /**
   * One request per computer at a time: while an entry exists, a further call returns without
   * sending anything, even if it wants the opposite.
   */
  private async request(computerId: string, wanted: "open" | "close"): Promise<void> {
    const { api, space, toast } = this.runtime;
    const spaceId = space.currentSpaceId;
    if (!spaceId || this.requests.has(computerId)) return;
    this.setRequest(computerId, wanted);
    // Read before sending, so that a change which is synced before the answer arrives still
    // counts. From "closed", a report of "starting" is enough to end the wait.
    const before = this.reportedState(computerId);
    const json = { method: `app-lifecycle.${wanted}`, params: {} };
    try {
      const param = { spaceId, computerId };
      await readJsonResponse(
        api.rpc.post("/spaces/:spaceId/computers/:computerId/rpc", { param, json }),
      );
      // Running into the limit or being closed rejects, which is swallowed here: the service has
      // accepted the request, so no toast speaks of a failure.
      await when(() => this.reportedState(computerId) !== before, {
        timeout: requestLimitMs,
        signal: this.closing.signal,
      }).catch(() => {});
    } catch (error) {
      toast.error(t`Couldn't change app state: ${{ reason: errorMessage(error) }}`);
    } finally {
      // Runs on each way out, and hands the display back to the reported state.
      this.setRequest(computerId, null);
    }
  }

  @action private setRequest(computerId: string, wanted: "open" | "close" | null) {
    if (wanted) this.requests.set(computerId, wanted);
    else this.requests.delete(computerId);
  }

  private reportedState(computerId: string): AppLifecycleState | null {
    const reported = this.runtime.computerSettings.newest(computerId, "app_lifecycle_state");
    return states.find((state) => state === reported) ?? null;
  }
}
