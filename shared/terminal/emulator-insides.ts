import type { IBufferCell, Terminal } from "@xterm/headless";

/** What an emulator knows, and has no public name for. The form with a view has all of this too. */
export interface Insides {
  _bufferService: { buffers: Record<"normal" | "alt", ScreenBuffer> };
  _charsetService: {
    glevel: number;
    charset: Charset;
    _charsets: Charset[];
    setgCharset(level: number, charset: Charset): void;
  };
  _inputHandler: {
    _curAttrData: Style;
    /** Makes a set of characters, named by its level and letter, the one of that level. */
    selectCharset(levelAndLetter: string): void;
    onColor(listener: (changes: ColorChange[]) => void): void;
  };
  _oscLinkService: { getLinkData(id: number): { id?: string; uri: string } | undefined };
  coreMouseService: { activeEncoding: "DEFAULT" | "SGR" | "SGR_PIXELS" };
  coreService: {
    isCursorHidden: boolean;
    /** Runs before `onData`, and only for what the user does. */
    onUserInput(listener: () => void): void;
  };
}

export type Charset = object | undefined;

export interface ScreenBuffer {
  x: number;
  y: number;
  ybase: number;
  scrollTop: number;
  scrollBottom: number;
  tabs: Record<number, boolean | undefined>;
  savedX: number;
  savedY: number;
  savedCurAttrData: Style;
  savedCharset: Charset;
}

/** How characters are drawn. Flags lie beside the colours, and whatever is rare in `extended`. */
export interface Style {
  fg: number;
  bg: number;
  extended: { underlineColor: number; underlineStyle: number; urlId: number };
}

export type StyledCell = IBufferCell & Style;

/** From 256 on the index stands for text, background and cursor. */
export interface ColorChange {
  type: 0 | 1 | 2;
  /** Absent when all go back to those of the theme. */
  index?: number;
  color?: [red: number, green: number, blue: number];
}

export const colorAsked = 0;
export const colorSet = 1;

export function insidesOf(terminal: object): Insides {
  return (terminal as Terminal & { _core: Insides })._core;
}
