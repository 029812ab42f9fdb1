/*
 * Supplies the shared lists with the profiles of a single computer, and corrects the windows of a
 * session where that computer is the device at hand. The rest comes unchanged from the base class.
 */
import type { BrowserProfileRow } from "../list/computer-settings-store.ts";
import type { ComputerPanel } from "../panel/computer-panel.ts";
import type { BrowserSessionRow, BrowserWindowRow } from "../panel/panel-rows.ts";
import { ListedBrowsers } from "./listed-browsers.ts";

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
    const windows = super.windowsOf(session);
    const isHere = computerSettings.isCurrentDevice(this.computerId);
    // For another computer, or before this device has a snapshot, the synced windows are taken as
    // they are.
    if (!isHere || !currentDeviceState.hasSnapshot) return windows;
    const { liveBrowserTabIds } = currentDeviceState;
    const tabs = this.panel.rows.tabsBySession.of(session.id);
    // A window stays if at least one of its tabs is live. With a live tab in "w2" and none in
    // "w1", only "w2" is left; a window without tabs goes as well.
    const open = new Set(
      tabs.flatMap((tab) => (liveBrowserTabIds.has(tab.id) ? tab.window_id : [])),
    );
    return windows.filter(({ id }) => open.has(id));
  }
}
