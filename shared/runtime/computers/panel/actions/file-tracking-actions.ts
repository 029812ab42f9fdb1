import type { AppRuntime } from "../../../app-runtime.ts";
import type { FileTrackingStatus } from "../../list/file-tracking-status.ts";
import type { ComputerPanel } from "../computer-panel.ts";

/** Has a computer keep what the agent changes. How that stands lies in its record. */
export class FileTrackingActions {
  constructor(
    protected readonly runtime: AppRuntime,
    protected readonly panel: ComputerPanel,
  ) {}

  /** Asks the computer unless its answer is known or on its way. */
  ensureFileTrackingStatus(_computerId: string) {}

  async refreshFileTrackingStatus(_computerId: string): Promise<FileTrackingStatus | null> {
    return null;
  }

  async enableFileTracking(_computerId: string): Promise<FileTrackingStatus | null> {
    return null;
  }

  /** Tells in a toast what has come of it. */
  async turnOnFileTracking(_computerId: string): Promise<void> {}

  async disableFileTracking(_computerId: string): Promise<void> {}
}
