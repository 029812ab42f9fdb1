import type { BrowserProfileRow } from "../list/computer-settings-store.ts";
import type { ComputerPanel } from "../panel/computer-panel.ts";
import type { BrowserSessionRow, BrowserWindowRow } from "../panel/panel-rows.ts";
import { ListedBrowsers } from "./listed-browsers.ts";

const NONE: readonly never[] = [];

/** The browsers of one computer. */
export class ComputerBrowsers extends ListedBrowsers {
  constructor(
    panel: ComputerPanel,
    readonly computerId: string,
  ) {
    super(panel);
  }

  get profiles(): readonly BrowserProfileRow[] {
    return this.panel.rows.profilesByComputer.of(this.computerId);
  }

  /** This device itself knows what is open in its browser: synced windows of it may be long gone. */
  override windowsOf(session: BrowserSessionRow): readonly BrowserWindowRow[] {
    const { computerSettings, currentDeviceState } = this.panel.runtime;
    const isHere = computerSettings.isCurrentDevice(this.computerId);
    return isHere && currentDeviceState.hasSnapshot ? NONE : super.windowsOf(session);
  }
}
