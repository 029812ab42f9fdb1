import type { Image, Rect, WindowPiece } from "../../contract.ts";
import type { PressHeldKey, XChords } from "../x11/x-chords.ts";

/** One window as the system has it. What a call brings about comes back as a report. */
export interface SystemWindow {
  show(bounds: Rect, isActive: boolean): void;
  hide(): void;
  setBounds(bounds: Rect): void;
  minimize(): void;
  restore(): void;
  maximize(on: boolean): void;
  /** Without Chromium's hints how to end that. */
  setFullScreen(on: boolean): void;
  /** Has Chromium give them until the next full screen. Missing without a display. */
  showHints?(): void;
  focus(): void;
  blur(): void;
  raise(): void;
  /** Makes it a panel before it is shown. */
  float(): void;
  /** Of a panel, from the window's corner. */
  setPieces(pieces: WindowPiece[]): void;
  setTitle(text: string): void;
  setIcon(image: Image): void;
  /** What the window shows until Chromium has painted it. */
  setBackground(color: string): void;
  /** What the display shows of it at a place from its corner. Missing without a display. */
  capture?(rect: Rect): Promise<Image>;
  /**
   * Keeps what another program opens above the window, and the keyboard there. To be called before that shows
   * anything; answers what ends it. Missing without a display.
   */
  holdDialogs?(processId: number | undefined): () => void;
  /** Gives the program the keys of Chromium's own commands. All others wait meanwhile. Missing without a display. */
  holdKeys?(press: PressHeldKey): void;
}

export interface SystemWindowState {
  bounds: Rect;
  isShown: boolean;
  isFocused: boolean;
  isMinimized: boolean;
  isMaximized: boolean;
  isFullScreen: boolean;
}

export type TellWindowState = (change: Partial<SystemWindowState>) => void;

/** A window that Chromium has just opened, and what only Chromium itself can do with it. */
export interface LaunchedWindow {
  setBounds(bounds: Rect): void;
  setFullScreen(on: boolean): void;
}

export interface WindowSystem {
  /** Chromium tells by its first window how it scales what it shows; places on the screen hang on that. */
  readonly hasScale: Promise<void>;
  /** Takes over the window that `launch` opens; it is hidden from then on. */
  adopt<Launched extends LaunchedWindow>(
    launch: () => Promise<Launched>,
    tell: TellWindowState,
  ): Promise<{ launched: Launched; window: SystemWindow }>;
  /** Missing without a display. */
  openChords?(): Promise<XChords>;
}
