import type { AppRuntime } from "../../../app-runtime.ts";
import type { ComputerPanel } from "../computer-panel.ts";
import type { UpdateRequest } from "../computer-record.ts";

/** Looks for updates of a computer's programs, and has them installed. Toasts tell how it goes. */
export class UpdateActions {
  constructor(
    protected readonly runtime: AppRuntime,
    protected readonly panel: ComputerPanel,
  ) {}

  async runUpdatePrimaryAction(
    _computerId: string,
    _label: string,
    _request: UpdateRequest & { canCheck: boolean },
  ): Promise<void> {}
}
