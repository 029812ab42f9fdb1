import type { Terminal } from "@xterm/headless";
import { characterWidths } from "./character-widths.ts";

export const scrollbackLines = 5000;

/** A bar that blinks, until a program chooses another form. */
const ownCursor = { cursorStyle: "bar", cursorBlink: true } as const;

/** An operating system command that no program uses. */
const sizeCommand = 7055;

/**
 * Goes into the output where the shell has a new size. All emulators of a shell have that, however large their windows
 * are: else they would break lines in other places.
 */
export function sizeMark({ cols, rows }: { cols: number; rows: number }): string {
  return `\x1b]${sizeCommand};${cols};${rows}\x1b\\`;
}

/** What the emulators of a shell must have in common to draw the same. */
export function setUpEmulator(terminal: Terminal) {
  terminal.unicode.register(characterWidths);
  terminal.unicode.activeVersion = characterWidths.version;
  Object.assign(terminal.options, ownCursor);
  terminal.parser.registerCsiHandler({ intermediates: " ", final: "q" }, ([form]) => {
    // Programs ask for this when they end.
    if (!form) Object.assign(terminal.options, ownCursor);
    return !form;
  });
  terminal.parser.registerOscHandler(sizeCommand, (text) => {
    const [cols = 0, rows = 0] = text.split(";").map(Number);
    if (cols > 0 && rows > 0) terminal.resize(cols, rows);
    return true;
  });
}
