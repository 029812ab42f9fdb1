import type { ShellWindow } from "./shell-window.ts";

/** A part of a window that lives as long as the window does. */
export interface ShellWindowModule {
  init(shellWindow: ShellWindow): void;
  close(): void;
}
