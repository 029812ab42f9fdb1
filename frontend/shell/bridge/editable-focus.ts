import type { BridgeTransport } from "#platform/desktop/contract.ts";
import { attempt } from "#shared/attempt.ts";

export const SHELL_FOCUS_IPC_CHANNEL = "tovane:shell-focus";
export const EDITABLE_FOCUS_IPC_CHANNEL = "tovane:editable-focus";

/** The bridge shares its globals with the page, so it leaves no mark on them. */
const tracked = new WeakSet<BridgeTransport>();

/** Keeps the shell told whether the page has the keyboard, and whether a field of it does. */
export function installEditableFocusTracker(transport: BridgeTransport) {
  const report = () =>
    attempt(() => {
      // A field stays the active element when a native view takes the keyboard.
      const hasKeyboard = document.hasFocus();
      const isEditing = hasKeyboard && isEditable(document.activeElement);
      transport.message(SHELL_FOCUS_IPC_CHANNEL, hasKeyboard);
      transport.message(EDITABLE_FOCUS_IPC_CHANNEL, isEditing);
    });

  if (!tracked.has(transport)) {
    tracked.add(transport);
    for (const type of ["focusin", "blur", "focus", "load"]) {
      window.addEventListener(type, report, true);
    }
    // Only the next task knows where the focus went.
    window.addEventListener("focusout", () => setTimeout(report, 0), true);
  }
  report();
}

function isEditable(element: Element | null): boolean {
  if (!element) return false;
  const isField = ["INPUT", "TEXTAREA", "SELECT"].includes(element.tagName);
  return isField || (element as HTMLElement).isContentEditable === true;
}
