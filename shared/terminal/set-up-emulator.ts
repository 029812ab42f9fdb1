import type { Terminal } from "@xterm/headless";
import { characterWidths } from "./character-widths.ts";

export const scrollbackLines = 5000;

/** A bar that blinks, until a program chooses another form. */
const ownCursor = { cursorStyle: "bar", cursorBlink: true } as const;

/** An operating system command that no program uses. */
const sizeCommand = 7055;

/** No text has this character. It is taken out of what programs print, so that none of them can write a size mark. */
export const sealOfMarks = "\uffff";

/** More than any screen has lines. An emulator would be at it for hours if a program asks for two billion. */
const maxRepeats = 10_000;
/** The commands that are carried out as often as they say: those that move lines, go to tab stops, and write a character again. */
const repeatedCommands = "LMSTIZb";

/**
 * Goes into the output where the shell has a new size. All emulators of a shell have that, however large their windows
 * are: else they would break lines in other places.
 */
export function sizeMark({ cols, rows }: { cols: number; rows: number }): string {
  return `\x1b]${sizeCommand};${cols};${rows};${sealOfMarks}\x1b\\`;
}

/** What the emulators of a shell must have in common to draw the same. */
export function setUpEmulator(terminal: Terminal) {
  terminal.unicode.register(characterWidths);
  terminal.unicode.activeVersion = characterWidths.version;
  // It would log every sign that it doesn't know: for a binary file far more than that has.
  Object.assign(terminal.options, ownCursor, { logLevel: "off" });
  terminal.parser.registerCsiHandler({ intermediates: " ", final: "q" }, ([form]) => {
    // Programs ask for this when they end.
    if (!form) Object.assign(terminal.options, ownCursor);
    return !form;
  });
  terminal.parser.registerOscHandler(sizeCommand, (text) => {
    const [cols, rows, seal] = text.split(";");
    if (seal === sealOfMarks) terminal.resize(Number(cols), Number(rows));
    return true;
  });
  for (const final of repeatedCommands)
    terminal.parser.registerCsiHandler({ final }, ([count]) => Number(count) > maxRepeats);
}
