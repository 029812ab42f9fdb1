/*
 * Checks that the text of `drawTerminal` brings a second emulator into the same state as the
 * first. Each case writes escape sequences to a small emulator, takes its state, draws it, and
 * feeds the drawing to another emulator that has been disturbed beforehand. Both states must then
 * equal the one taken before the drawing, so a drawing that left traces in its source would fail
 * too.
 */
import { Terminal } from "@xterm/headless";
import { expect, test } from "vitest";
import { drawTerminal } from "./draw-terminal.ts";
import { insidesOf, type ScreenBuffer, type StyledCell } from "./emulator-insides.ts";
import { setUpEmulator, sizeMark } from "./set-up-emulator.ts";

/**
 * Waits for each text to be parsed before the next is written or the state is read, because
 * `write` only queues its text and calls back when it is done.
 */
async function emulatorAfter(...texts: string[]): Promise<Terminal> {
  const terminal = new Terminal({ cols: 12, rows: 6, allowProposedApi: true });
  setUpEmulator(terminal);
  for (const text of texts) await new Promise<void>((done) => terminal.write(text, done));
  return terminal;
}

/** All that a program could notice, or a user see. */
function stateOf(terminal: Terminal) {
  const insides = insidesOf(terminal);
  const { _charsetService, _inputHandler, _oscLinkService: links, coreMouseService } = insides;
  const { alternate, active, normal } = terminal.buffer;
  // The highest flag of a colour number is its sign bit, so `>>> 0` makes equal bits compare
  // equal. A link is compared by its address, since its number is only a key within one emulator.
  const styleOf = ({ fg, bg, extended }: StyledCell) => {
    const { underlineColor, underlineStyle, urlId } = extended;
    return [fg >>> 0, bg >>> 0, underlineColor, underlineStyle, links.getLinkData(urlId)?.uri];
  };
  // The alternate buffer counts only while it is shown; what a program that has ended left in it
  // is not drawn.
  const buffers = [normal, ...(active === alternate ? [alternate] : [])].map((buffer) => {
    const { buffers } = insides._bufferService;
    const state: ScreenBuffer = buffer === normal ? buffers.normal : buffers.alt;
    const { scrollTop, scrollBottom, savedX, savedY, savedCharset, tabs, x, y, ybase } = state;
    const lines = Array.from({ length: buffer.length }, (_, row) => {
      const line = buffer.getLine(row);
      const cells = Array.from({ length: terminal.cols }, (_, column) => {
        const cell = line?.getCell(column) as StyledCell;
        return [cell.getChars(), cell.getWidth(), ...styleOf(cell)].join(" ");
      });
      return [line?.isWrapped, ...cells];
    });
    // The buffer that is not shown gives `false` here, so its cursor is not compared.
    const place = buffer === active && [x, y, ybase];
    // The saved row counts from the top of all lines. It is compared relative to the screen, and
    // not below 0, just as the drawing writes it.
    const saved = [savedX, Math.max(0, savedY - ybase), savedCharset];
    return { lines, place, saved, scrollTop, scrollBottom, tabs: Object.keys(tabs) };
  });
  const { cursorBlink, cursorStyle, convertEol } = terminal.options;
  return {
    buffers,
    type: active.type,
    modes: terminal.modes,
    options: { cursorBlink, cursorStyle, convertEol },
    mouse: coreMouseService.activeEncoding,
    isCursorHidden: insides.coreService.isCursorHidden,
    charsets: [_charsetService.glevel, _charsetService.charset],
    style: styleOf(_inputHandler._curAttrData as StyledCell),
  };
}

const csi = "\x1b[";
/**
 * On 6 rows these 20 lines and the empty one after them leave 15 above the screen.
 */
const lines = Array.from({ length: 20 }, (_, index) => `line ${index}\r\n`).join("");

test.each([
  ["mouse", `${csi}?1000h${csi}?1002h${csi}?1006h`],
  ["mouse in pixels", `${csi}?1003;1016h`],
  ["keys, paste and focus", `${csi}?1;66;2004;1004;45h${csi}4h${csi}20h`],
  ["a scroll region", `${lines}${csi}2;4r${csi}3;2Hhere`],
  ["a scroll region that places count from", `${lines}${csi}2;4r${csi}?6h${csi}2;3H`],
  ["a cursor of another form", `${csi}4 q`],
  ["the own form of the cursor", `${csi}2 q${csi}0 q`],
  ["a hidden cursor", `${csi}?25l`],
  ["a link over two lines", "a \x1b]8;id=1;http://a.b\x1b\\link to a place\x1b]8;;\x1b\\ b"],
  ["a link that is still written", "\x1b]8;;http://a.b\x1b\\link"],
  ["underlines", `${csi}4:3;58;5;9ma${csi}58;2;1;2;3mb${csi}21mc${csi}0md`],
  ["colours and styles", `${csi}1;2;3;5;7;8;9;53ma${csi}0;31;102mb${csi}38;5;99;48;2;1;2;3mc`],
  ["protected text", `${csi}1"qsafe${csi}0"qnot`],
  ["a coloured rest of a line", `ab${csi}44m${csi}K\r\n${csi}0mc${csi}5Cd`],
  ["line drawing", "\x1b)0a\x0eqqq\x0fb\x1b(Ac\x0e"],
  ["tab stops", `${csi}3g${csi}5G\x1bH${csi}9G\x1bH`],
  ["a place to go back to", `${lines}${csi}3;4H${csi}31m\x1b(0\x1b7${csi}H${csi}0m\x1b(B`],
  ["a full line", "123456789012"],
  ["a full line without breaks", `${csi}?7l12345678901234`],
  ["wide characters at the edge", "12345678901漢字漢字漢字漢"],
  ["an erased end of a broken line", `12345678901234${csi}A${csi}9G${csi}42m${csi}K${csi}B`],
  ["a full-screen program", `${lines}end${csi}?1049h${csi}2J${csi}3;5r${csi}4;4H${csi}32mmid`],
  [
    "a screen that was larger",
    `${lines}${csi}?1049h${csi}4;5Hfar out${sizeMark({ cols: 7, rows: 5 })}`,
  ],
  ["the end of a full-screen program", `${lines}end${csi}?1049h${csi}2Jmid${csi}?1049l`],
])("an emulator that is drawn anew has %s", async (_, text) => {
  const first = await emulatorAfter(text);
  // Must come before the drawing, which switches character sets in the first emulator while it
  // looks for their letters.
  const before = stateOf(first);
  // A hidden cursor, changed line feeds, a red background and some text come first, and the
  // drawing has to clear all of them.
  const second = await emulatorAfter(`${csi}?25l${csi}20h${csi}41mrest`, drawTerminal(first));
  expect(stateOf(second)).toEqual(before);
  expect(stateOf(first)).toEqual(before);
});
