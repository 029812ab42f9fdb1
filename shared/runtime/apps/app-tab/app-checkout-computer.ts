/*
 * Works out which computer the files of an app should go to, tells what is wrong with the one they
 * are on, and has them cloned on request. The choice runs from the list in the computer settings
 * through eligibleComputers to cloneComputerId, which clone() then uses. clone() leaves its
 * outcome in isCloning and cloneError, and issue() reads the latter back beside the app's data and
 * the computer's state. Starting a preview is left to the handler that issue() is given for its
 * button.
 */
import { t } from "@lingui/core/macro";
import { action, computed, observable, runInAction } from "mobx";
import { compareTexts } from "../../../locale/lists.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { canHostAppWorkspace } from "../../computers/computer-capabilities.ts";
import { canWakeComputer } from "../../computers/computer-states.ts";
import type { ComputerRow } from "../../computers/list/computer-settings-store.ts";
import { DriveApi } from "../../ground/api/drive-api.ts";
import { failureText } from "../../ground/api/failure-text.ts";
import type { AppTabData } from "./app-tab-data.ts";
import type { SimpleIssue } from "./preview-issue.ts";

/** The computer on which the files of an app lie, and the choice of another one. */
export class AppCheckoutComputer {
  /** Empty until the user picks one. */
  @observable accessor pickedComputerId = "";
  @observable accessor isCloning = false;
  /**
   * The text of the last clone that failed; null before the first one, while a new one runs and
   * after a success.
   */
  @observable accessor cloneError: string | null = null;

  constructor(
    private readonly runtime: AppRuntime,
    private readonly app: { spaceId: string; appId: string; data: AppTabData },
  ) {}

  /** The computers that could have the files now. */
  @computed get eligibleComputers(): readonly ComputerRow[] {
    // filter makes a new array, so sorting in place leaves the settings' own list as it is.
    return this.computerSettings.displayComputers
      .filter(
        ({ config, connection_state, lifecycle_operation }) =>
          lifecycle_operation !== "unlinked" &&
          connection_state !== "offline" &&
          canHostAppWorkspace(config),
      )
      .sort((a, b) => compareTexts(labelOf(a), labelOf(b)));
  }

  /** A computer of the cloud is there for whoever opens the app. Empty where only the user can choose. */
  get cloneComputerId(): string {
    const { eligibleComputers: computers, pickedComputerId } = this;
    // A pick wins without another look at the list; cloneTo checks the computer's state before it
    // sends anything.
    if (pickedComputerId) return pickedComputerId;
    const { deviceComputerId } = this.runtime.computer;
    // A sandbox comes first, then a sole computer, then the device itself. With two others, a and
    // b, on device b the answer is b; on a device that is not in the list it is "".
    const choice =
      computers.find(({ type }) => type === "vorn-sandbox") ??
      (computers.length === 1 ? computers[0] : computers.find(({ id }) => id === deviceComputerId));
    return choice?.id ?? "";
  }

  /** Why the app can't run where its files lie, or has none. */
  issue(startPreview: () => void): SimpleIssue | null {
    const { checkoutComputerId, folderMissingPath } = this.app.data;
    const anotherComputer = (title: string, description: string, isFailure = false) =>
      ({
        kind: "simple",
        title,
        description,
        showComputerPicker: true,
        severity: isFailure ? "failure" : "warning",
        actions: [{ label: t`Start preview`, variant: "primary", handler: startPreview }],
      }) satisfies SimpleIssue;

    if (!checkoutComputerId) {
      return anotherComputer(t`No computer selected`, t`Choose a computer to run this preview.`);
    }
    // Before the settings are read, a row that is absent does not mean that the computer was
    // removed.
    if (!this.computerSettings.isRead) return null;
    const computer = this.computerSettings.rowsById.get(checkoutComputerId);
    const state = this.computerSettings.displayState(checkoutComputerId);
    if (!computer || state === "unlinked") {
      return anotherComputer(
        t`Computer was removed`,
        t`Choose another computer to run this preview.`,
      );
    }
    if (folderMissingPath !== null) {
      return anotherComputer(
        t`App files are missing`,
        t`The selected computer no longer has this app checkout. Choose a computer to clone it again.`,
      );
    }
    if (this.cloneError !== null) {
      return anotherComputer(t`Install failed`, this.cloneError, true);
    }
    // An offline computer that can be woken is no obstacle, so it raises no issue.
    if (state !== "offline" || canWakeComputer(computer.type)) return null;
    return {
      kind: "simple",
      title: t`Computer is offline`,
      description: t`Bring this computer back online.`,
      showComputerPicker: false,
      severity: "warning",
      actions: [],
    };
  }

  @action pickComputer(id: string) {
    this.pickedComputerId = id;
  }

  /** Brings the files of the app onto the chosen computer, and answers whether they are there. */
  async clone(): Promise<boolean> {
    const { cloneComputerId } = this;
    // isCloning is set before the first await, so a second call meanwhile gets false and sends no
    // second request.
    if (!cloneComputerId || this.isCloning) return false;
    runInAction(() => {
      this.isCloning = true;
      this.cloneError = null;
    });
    // cloneTo is async, so its own throws arrive here as rejections too, and each becomes a text
    // instead of reaching the caller.
    const error = await this.cloneTo(cloneComputerId).then(() => null, failureText);
    runInAction(() => {
      this.isCloning = false;
      this.cloneError = error;
    });
    return error === null;
  }

  private async cloneTo(computerId: string): Promise<void> {
    const { api, drive, toast } = this.runtime;
    const { appId, spaceId } = this.app;
    const state = this.computerSettings.displayState(computerId);
    if (["offline", "stopped", "unlinked"].includes(state)) {
      throw new Error(t`Target computer is offline. Wake it first.`);
    }
    toast.info(t`Cloning to computer…`);
    const { errors = [] } = await new DriveApi(api).driveCloneToComputer(
      spaceId,
      appId,
      computerId,
    );
    // The request can succeed and still list errors; the first one stands for the whole failure.
    if (errors.length > 0) throw new Error(String(errors[0]));
    toast.success(t`Cloned to computer`);
    // The files are there by now, so a cache that can't be refreshed must not turn the clone into
    // a failure.
    await drive.cache.fs.invalidateContainer(appId).catch(() => {});
  }

  private get computerSettings() {
    return this.runtime.computerSettings;
  }
}

function labelOf({ id, label }: ComputerRow): string {
  return label || id;
}
