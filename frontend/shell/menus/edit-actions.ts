import type { EditAction } from "#shared/types/browser-engine.ts";
import type { ShellWindow } from "../windows/shell-window.ts";

/** Edits where the user works. False when that page is gone: another one is never meant. */
export function dispatchEditAction({ focusReconciler }: ShellWindow, action: EditAction): boolean {
  const { ownerPage } = focusReconciler;
  ownerPage?.[action]();
  return ownerPage !== null;
}
