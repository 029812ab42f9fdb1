import type { ShellWindow } from "../windows/shell-window.ts";

export type EditAction = "undo" | "redo" | "cut" | "copy" | "paste" | "selectAll";

/** Edits where the user works. False when that page is gone: another one is never meant. */
export function dispatchEditAction({ focusReconciler }: ShellWindow, action: EditAction): boolean {
  const { ownerPage } = focusReconciler;
  ownerPage?.[action]();
  return ownerPage !== null;
}
