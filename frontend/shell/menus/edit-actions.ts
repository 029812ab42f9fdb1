import type { Shell } from "../shell.ts";
import type { ShellWindow } from "../windows/shell-window.ts";

export type EditAction = "undo" | "redo" | "cut" | "copy" | "paste" | "selectAll";

/** Edits in whichever page of the window has the keyboard. */
export function dispatchEditAction(
  { host: { windows } }: Shell,
  { window }: ShellWindow,
  action: EditAction,
) {
  const focused = windows.focusedPage();
  const page = focused && windows.of(focused) === window ? focused : window.page;
  page[action]();
}
