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
}

export interface TerminalSize {
  cols: number;
  rows: number;
}

/** Leads to a shell, by whichever way. */
export interface ShellLink {
  input(data: string): void;
  resize(size: TerminalSize): void;
  kill(): void;
  /** The shell goes on. */
  close(): void;
}
