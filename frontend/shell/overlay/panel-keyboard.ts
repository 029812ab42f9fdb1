import type { WebContents } from "#platform/desktop/contract.ts";
import type { ShellWindow } from "../windows/shell-window.ts";

const panelsKey = "popup:overlay";

/** Asks for the keyboard of a window while its panels want it. */
export class PanelKeyboard {
  constructor(private readonly shellWindow: ShellWindow) {}

  /** Before anything can be pressed there. */
  followPanels(panels: WebContents) {
    this.shellWindow.focusReconciler.registerOwner(panelsKey, { page: panels });
  }

  lend() {
    const { focusReconciler } = this.shellWindow;
    // A press on the panels before may be told of once they have given the keyboard back.
    const seemsThere = focusReconciler.ownerKey === panelsKey;
    focusReconciler.notifyPopupsChanged(panelsKey);
    if (seemsThere) focusReconciler.reapply("panels-opened", { force: true });
  }

  takeBack() {
    this.shellWindow.focusReconciler.notifyPopupsChanged(null);
  }
}
