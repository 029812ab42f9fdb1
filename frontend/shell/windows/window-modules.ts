import type { ShellWindow } from "./shell-window.ts";

/** A part of a window that lives as long as the window does. */
export interface ShellWindowModule {
  init(shellWindow: ShellWindow): void;
  close(): void;
}

/** Holds the place of one that is still to come: the side panel. */
export class EmptyModule implements ShellWindowModule {
  init() {}
  close() {}
}
