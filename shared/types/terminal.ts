/** The channel of a page's socket on which it reaches the shells of other computers. */
export const terminalChannel = "term";

export type TerminalOpenMode = "create" | "attach";

export interface TerminalSessionSpec {
  /** The page makes it up. */
  id: string;
  computerId: string;
  /** Empty for the computer's home. */
  cwd: string;
  shell: string;
  openMode: TerminalOpenMode;
}

/** What happens until a shell runs, in this order. */
const terminalPhases = [
  "waking_sandbox",
  "starting_terminal",
  "opening_terminal",
  "connecting_terminal",
  "connected",
] as const;

export type TerminalLifecyclePhase = (typeof terminalPhases)[number];

export type TerminalRequest =
  /** Starts a shell, or joins the one that runs with this id. */
  | ({ type: "terminal:create" } & TerminalSessionSpec)
  | { type: "terminal:attach"; sessionId: string }
  | ({ type: "terminal:input"; sessionId: string; data: string } & InputMark)
  | ({ type: "terminal:resize"; sessionId: string } & TerminalView)
  | { type: "terminal:kill"; sessionId: string }
  /** The shell goes on. */
  | { type: "terminal:detach"; sessionId: string };

/** What a shell knows of the window in which it was used last. */
export interface TerminalView {
  cols: number;
  rows: number;
  /** Each as "#rrggbb": the sixteen that programs have numbers for, then those of text, background and cursor. */
  colors?: string[];
}

/**
 * A page sends again what may have got lost with a line, in the same order: `from` names the page's tab, and `count`
 * counts what was typed there. So nothing is typed twice.
 */
export interface InputMark {
  from?: string;
  count?: number;
}

export type TerminalNews =
  | { type: "terminal:output"; sessionId: string; data: string }
  | { type: "terminal:exit"; sessionId: string; exitCode: number }
  | { type: "terminal:error"; sessionId: string; error: string }
  /** The shell has got the input up to this `count`. */
  | { type: "terminal:typed"; sessionId: string; count: number }
  /** Resets the emulator and draws all that there is, so it may come at any time. */
  | { type: "terminal:replay"; sessionId: string; data: string[] }
  | { type: "terminal:lifecycle"; sessionId: string; phase: TerminalLifecyclePhase };
