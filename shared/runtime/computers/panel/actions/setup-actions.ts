import type { AppRuntime } from "../../../app-runtime.ts";
import type { ComputerPanel } from "../computer-panel.ts";

/** Has a computer made ready for the agent to work on. */
export class SetupActions {
  constructor(
    protected readonly runtime: AppRuntime,
    protected readonly panel: ComputerPanel,
  ) {}

  /** Returns before the computer has answered; its row and its record tell the rest. */
  async triggerInstallDeps(_computerId: string): Promise<void> {}

  /** The password is handed on, and kept nowhere. */
  async configureAutoLogin(_computerId: string, _password: string): Promise<boolean> {
    return false;
  }

  async revokeAutoLogin(_computerId: string): Promise<boolean> {
    return false;
  }

  async updateWorkspacePath(_computerId: string, _path: string): Promise<boolean> {
    return false;
  }

  /** Puts them into the computer's record, unless those there are fresh. */
  async loadStats(_computerId: string): Promise<void> {}
}
