import type { TerminalView } from "../../../types/terminal.ts";

/** What a terminal hears of its shell. */
export interface ShellListener {
  /** `onDrawn` runs once the emulator has drawn it, or has no need to any more. */
  onOutput(data: string, onDrawn?: () => void): void;
  /** The texts reset the emulator and draw all that there is. */
  onReplay(texts: readonly string[], onDrawn?: () => void): void;
  onExit(exitCode: number): void;
  onError(error: string): void;
  /** A `TerminalLifecyclePhase`, or one that this client does not know yet. */
  onPhase(phase: string): void;
  /** Whether there is a line to it at all. What is typed without one is sent later. */
  onLine(isUp: boolean): void;
}

/** Where a shell is shown. */
export interface ShellPlace {
  /** Null as long as it has no size. */
  readonly view: TerminalView | null;
}

/** Leads to a shell, by whichever way. */
export interface ShellLink {
  input(data: string): void;
  /** The shell is used where this link leads from, and has the size and colours of that place from now on. */
  adapt(): void;
  kill(): void;
  /** The shell goes on. */
  close(): void;
}
