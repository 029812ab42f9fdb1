import type { AppRuntime } from "../../app-runtime.ts";
import type { ComputerPanel } from "../panel/computer-panel.ts";

/** What the user can have done with the browsers of the open space. */
export class BrowserActions {
  constructor(
    protected readonly runtime: AppRuntime,
    protected readonly panel: ComputerPanel,
  ) {}
}
