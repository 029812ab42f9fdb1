import type { AmbientAction, AmbientLivePatch, AmbientSnapshot } from "./ambient.ts";

type Subscribe<Message> = (listener: (message: Message) => void) => () => void;

/** "toggleText" is Alt+T, pressed in any program. */
export type AmbientHotkey = "toggleText";

/**
 * A part of the assistant's window with something on it, in the page's lengths. Nothing is seen beside these parts, and
 * clicks there reach what lies beneath.
 */
export interface AmbientPiece {
  x: number;
  y: number;
  width: number;
  height: number;
  cornerRadius: number;
  /** Without it a click passes through this part, too. */
  takesPointer: boolean;
}

/** All that the page in the assistant's window has of the shell, as `window.ambient`. */
export interface AmbientPageBridge {
  /** Comes again after each load of the page. */
  onSnapshot: Subscribe<AmbientSnapshot>;
  onLive: Subscribe<AmbientLivePatch>;
  /**
   * Whatever is typed next waits for the action that the page answers with. So its field has to have the focus by the
   * time it sends "enterText".
   */
  onHotkey: Subscribe<AmbientHotkey>;
  /** "enterText" and "newThread" also bring the keyboard into the window. */
  action(action: AmbientAction): void;
  /** Where the pointer is: over a part that takes it, and over one that a press gives the keyboard to. */
  setInteractive(overChrome: boolean, focusable: boolean): void;
  /** All parts there are now, whenever one has come, gone, moved or changed its size. */
  setPieces(pieces: AmbientPiece[]): void;
}

declare global {
  interface Window {
    /** Absent in an ordinary browser. */
    ambient?: AmbientPageBridge;
  }
}
