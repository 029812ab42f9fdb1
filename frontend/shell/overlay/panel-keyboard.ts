import type { WebContents } from "#platform/desktop/contract.ts";
import type { TypedKey } from "#shared/types/typed-keys.ts";
import { isOwnPage } from "../ipc/page-calls.ts";
import type { ShellWindow } from "../windows/shell-window.ts";

/** By which a page gets what was typed for it while another page still had the keyboard. */
export const TYPED_KEYS_CHANNEL = "overlay:typedKeys";

const panelsKey = "popup:overlay";

/** Asks for the keyboard of a window while its panels want it, and sends on what was typed for another page. */
export class PanelKeyboard {
  constructor(private readonly shellWindow: ShellWindow) {}

  /** Before anything can be pressed there. */
  followPanels(panels: WebContents) {
    this.reconciler.registerOwner(panelsKey, { page: panels });
  }

  lendTo(panels: WebContents) {
    const { ownerKey } = this.reconciler;
    this.reconciler.notifyPopupsChanged(panelsKey);
    // Only the client has kept what was typed since then, and sends that as it loses the keyboard.
    if (ownerKey !== "tovaneApp") void this.send([], () => panels);
  }

  takeBack() {
    this.reconciler.notifyPopupsChanged(null);
  }

  /** What was typed in a page after it had given up the keyboard goes after that. */
  passOn(keys: TypedKey[], sender: WebContents, panels: WebContents) {
    const { reconciler } = this;
    void this.send(keys, () => (sender === panels ? reconciler.workPage : reconciler.ownerPage));
  }

  private async send(keys: TypedKey[], findTarget: () => WebContents | null) {
    const target = findTarget();
    const strayKeys = await this.shellWindow.window.takeStrayKeys();
    const nextTarget = findTarget();
    if (target === nextTarget) return this.type([...keys, ...strayKeys], target);
    // A key that was pressed meanwhile leads elsewhere, and what follows it too.
    this.type(keys, target);
    this.type(strayKeys, nextTarget);
  }

  private type(typed: TypedKey[], target: WebContents | null) {
    if (!target || target.isDestroyed()) return;
    if (isOwnPage(target)) target.send(TYPED_KEYS_CHANNEL, typed);
    else target.insertText(typed.map(({ key }) => (key.length === 1 ? key : "")).join(""));
  }

  private get reconciler() {
    return this.shellWindow.focusReconciler;
  }
}
