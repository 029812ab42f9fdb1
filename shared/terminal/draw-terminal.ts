import type { IBuffer, Terminal } from "@xterm/headless";
import {
  type Charset,
  type Insides,
  insidesOf,
  type ScreenBuffer,
  type Style,
  type StyledCell,
} from "./emulator-insides.ts";
import { sizeMark } from "./set-up-emulator.ts";

/** Clears an emulator with all lines above its screen. How it feeds lines, and whether its cursor shows, outlasts that. */
const resetSequence = "\x1bc\x1b[20l\x1b[?25h";
/** No pointer reports, the own cursor, and the usual line feeds, margins and colours. */
const plainModes = "\x1b[?9;1000;1006l\x1b[20l\x1b[0 q\x1b[!p";

type Place = Pick<ScreenBuffer, "x" | "y" | "ybase">;

const plainStyle = "\x1b[m";
const tabWidth = 8;
/** All sets of characters that emulators know, but for the usual one. */
const charsetLetters = "0A4C5RQKYE6ZH7=";

const underlined = 0x1000_0000;
const hasExtended = 0x1000_0000;
const isProtected = 0x2000_0000;
const colorModes = 0x300_0000;

const foregroundFlags = [
  [0x400_0000, 7],
  [0x800_0000, 1],
  [0x2000_0000, 5],
  [0x4000_0000, 8],
  [0x8000_0000, 9],
] as const;
const backgroundFlags = [
  [0x400_0000, 3],
  [0x800_0000, 2],
  [0x4000_0000, 53],
] as const;

/** A text that brings another emulator into the state of this one, whatever it has drawn before. */
export function drawTerminal(terminal: Terminal): string {
  return resetSequence + sizeMark(terminal) + new Drawing(terminal, () => 0).draw();
}

/** The same without the lines above the screen, which take most of the time. */
export function drawScreen(terminal: Terminal): string {
  return resetSequence + sizeMark(terminal) + new Drawing(terminal, ({ baseY }) => baseY).draw();
}

/** A text that takes back what programs have set, and leaves the cursor below all that there is. */
export function endPrograms({ buffer }: Terminal): string {
  const leaving = buffer.active.type === "alternate" ? "\x1b[?1049l" : "";
  return `${leaving}${plainModes}\r\n`;
}

class Drawing {
  private readonly insides: Insides;
  private readonly cell: StyledCell;
  private fg = 0;
  private bg = 0;
  /** Of the rare attributes, as numbers that stand for them all. */
  private underline = 0;
  private link = 0;

  constructor(
    private readonly terminal: Terminal,
    private readonly firstRowOf: (buffer: IBuffer) => number,
  ) {
    this.insides = insidesOf(terminal);
    this.cell = terminal.buffer.normal.getNullCell() as StyledCell;
  }

  draw(): string {
    const { active, alternate, normal } = this.terminal.buffer;
    const { buffers } = this.insides._bufferService;
    let text = this.drawBuffer(normal, buffers.normal);
    if (active.type === "alternate") {
      text += `${this.moveTo(normal, buffers.normal)}${this.restyle()}\x1b[?1047h\x1b[H`;
      text += this.drawBuffer(alternate, buffers.alt);
    }
    return text + this.finish();
  }

  /** Its lines, tab stops, scroll region, and the place to which programs can go back. */
  private drawBuffer(buffer: IBuffer, state: ScreenBuffer): string {
    const rows: string[] = [];
    for (let y = this.firstRowOf(buffer); y < buffer.length; y++)
      rows.push(this.drawRow(buffer, y));
    return (
      rows.join("") +
      this.drawTabStops(state) +
      this.savePlace(buffer, state) +
      margins(this.terminal, state)
    );
  }

  private drawRow(buffer: IBuffer, y: number): string {
    const { cell } = this;
    // A line of a full-screen program may have kept what lies beyond the screen.
    const { cols } = this.terminal;
    const line = buffer.getLine(y);
    if (!line) return "";
    let text = "";
    /** Cells without a character, which are drawn only if something follows or they have a colour. */
    let blanks = 0;
    const flushBlanks = () => {
      if (blanks > 0) text += `${this.bg & colorModes ? `\x1b[${blanks}X` : ""}\x1b[${blanks}C`;
      blanks = 0;
    };
    for (let x = 0; x < cols; x++) {
      line.getCell(x, cell);
      if (cell.getWidth() === 0) continue;
      const characters = cell.getChars();
      if (this.hasOtherStyle(cell)) {
        flushBlanks();
        text += this.restyle(cell);
      }
      if (characters) {
        flushBlanks();
        text += characters;
      } else blanks++;
    }
    const isWrapped = buffer.getLine(y + 1)?.isWrapped;
    const erased = blanks > 0 && (this.bg & colorModes || isWrapped) ? `\x1b[${blanks}X` : "";
    const background = { fg: 0, bg: this.bg & (colorModes | 0xff_ffff) } as Style;
    if (!isWrapped) return text + erased + this.restyle() + (y + 1 < buffer.length ? "\r\n" : "");
    // A character that finds no room leads to the next line, so that both are one when the width changes.
    text += `${this.restyle()}${"-".repeat(blanks + 1)}\r\x1b[X`;
    if (!erased) return text;
    text += `\x1b[A\x1b[${cols - blanks + 1}G${this.restyle(background)}${erased}`;
    return `${text}${this.restyle()}\r\x1b[B`;
  }

  private drawTabStops({ tabs }: ScreenBuffer): string {
    const columns = Array.from({ length: this.terminal.cols }, (_, x) => x);
    if (columns.every((x) => Boolean(tabs[x]) === (x % tabWidth === 0))) return "";
    const stops = columns.filter((x) => tabs[x]).map((x) => `\x1b[${x + 1}G\x1bH`);
    return `\x1b[3g${stops.join("")}`;
  }

  private savePlace(buffer: IBuffer, state: ScreenBuffer): string {
    const { savedCharset, savedCurAttrData, savedX: x, savedY, ybase } = state;
    const place = this.moveTo(buffer, { x, y: Math.max(0, savedY - ybase), ybase });
    const letter = this.letterOf(savedCharset);
    return `${place}${this.restyle(savedCurAttrData)}\x1b(${letter}\x1b7\x1b(B${this.restyle()}`;
  }

  /** Beyond the last column there is a place too, where only a character leads. */
  private moveTo(buffer: IBuffer, { x, y, ybase }: Place, top = 0): string {
    const { cell, terminal } = this;
    const row = y - top + 1;
    if (x < terminal.cols) return `\x1b[${row};${x + 1}H`;
    const line = buffer.getLine(ybase + y);
    let last = terminal.cols - 1;
    if (line?.getCell(last, cell)?.getWidth() === 0) line.getCell(--last, cell);
    const characters = cell.getChars() || " ";
    return `\x1b[${row};${last + 1}H${this.restyle(cell)}${characters}`;
  }

  /** All that would disturb the drawing before. */
  private finish(): string {
    const { insides, terminal } = this;
    const { modes } = terminal;
    const { alt, normal } = insides._bufferService.buffers;
    const { active } = terminal.buffer;
    const state = active.type === "alternate" ? alt : normal;
    const place = modes.originMode
      ? `\x1b[?6h${this.moveTo(active, state, state.scrollTop)}`
      : this.moveTo(active, state);
    const style = this.restyle(insides._inputHandler._curAttrData);
    return place + style + this.drawCharsets() + drawModes(terminal, insides);
  }

  private drawCharsets(): string {
    const { _charsets: charsets, glevel } = this.insides._charsetService;
    const designations = ["(", ")", "*", "+"].map((level, index) => {
      const letter = this.letterOf(charsets[index]);
      return letter === "B" ? "" : `\x1b${level}${letter}`;
    });
    return designations.join("") + ["", "\x0e", "\x1bn", "\x1bo"][glevel];
  }

  /** They have no names, so each is tried until it is the same. */
  private letterOf(charset: Charset): string {
    if (!charset) return "B";
    const { _charsetService: service, _inputHandler: input } = this.insides;
    const before = service._charsets[3];
    const letter = [...charsetLetters].find((letter) => {
      input.selectCharset(`+${letter}`);
      return service._charsets[3] === charset;
    });
    service.setgCharset(3, before);
    return letter ?? "B";
  }

  private hasOtherStyle({ fg, bg, extended }: Style): boolean {
    if (fg !== this.fg || bg !== this.bg) return true;
    if (!(bg & hasExtended)) return false;
    return extended.urlId !== this.link || underlineOf(extended) !== this.underline;
  }

  /** From here on characters are drawn like this; without a style plainly. */
  private restyle(style?: Style): string {
    const { fg = 0, bg = 0 } = style ?? {};
    const extended = style && bg & hasExtended ? style.extended : null;
    const underline = extended ? underlineOf(extended) : 0;
    const link = extended?.urlId ?? 0;
    let text = "";
    if (fg !== this.fg || bg !== this.bg || underline !== this.underline) {
      text = sgr(fg, bg, extended);
      if (bg & isProtected) text += '\x1b[1"q';
    }
    if (link !== this.link) text += this.linkTo(link);
    Object.assign(this, { fg, bg, underline, link });
    return text;
  }

  private linkTo(link: number): string {
    const data = this.insides._oscLinkService.getLinkData(link);
    return `\x1b]8;${data?.id ? `id=${data.id}` : ""};${data?.uri ?? ""}\x1b\\`;
  }
}

function sgr(fg: number, bg: number, extended: Style["extended"] | null): string {
  const codes: (number | string)[] = [];
  for (const [flag, code] of foregroundFlags) if (fg & flag) codes.push(code);
  for (const [flag, code] of backgroundFlags) if (bg & flag) codes.push(code);
  // A link has an underline of its own.
  const style = extended && !extended.urlId ? extended.underlineStyle : 1;
  if (fg & underlined) codes.push(style > 1 ? `4:${style}` : 4);
  codes.push(...colorCodes(fg, 30), ...colorCodes(bg, 40));
  if (extended) codes.push(...colorCodes(extended.underlineColor, 50));
  return codes.length > 0 ? `\x1b[0;${codes.join(";")}m` : plainStyle;
}

/** `base` is 30 for text, 40 for the background, and 50 for the underline. */
function colorCodes(color: number, base: 30 | 40 | 50): number[] {
  const mode = (color & colorModes) >> 24;
  if (mode === 0) return [];
  if (mode === 3) return [base + 8, 2, (color >> 16) & 255, (color >> 8) & 255, color & 255];
  const index = color & 255;
  if (index > 15 || base === 50) return [base + 8, 5, index];
  return [index < 8 ? base + index : base + 52 + index];
}

function underlineOf({ underlineColor, underlineStyle }: Style["extended"]): number {
  return underlineColor * 8 + underlineStyle;
}

function margins({ rows }: Terminal, { scrollBottom, scrollTop }: ScreenBuffer): string {
  if (scrollTop === 0 && scrollBottom === rows - 1) return "";
  return `\x1b[${scrollTop + 1};${scrollBottom + 1}r`;
}

function drawModes({ modes, options }: Terminal, insides: Insides): string {
  const { coreMouseService, coreService } = insides;
  const mouse = { none: 0, x10: 9, vt200: 1000, drag: 1002, any: 1003 }[modes.mouseTrackingMode];
  const encoding = { DEFAULT: 0, SGR: 1006, SGR_PIXELS: 1016 }[coreMouseService.activeEncoding];
  const set = [
    modes.applicationCursorKeysMode && 1,
    modes.applicationKeypadMode && 66,
    modes.bracketedPasteMode && 2004,
    modes.reverseWraparoundMode && 45,
    modes.sendFocusMode && 1004,
    mouse,
    encoding,
  ];
  const form = { block: 2, underline: 4, bar: 6 }[options.cursorStyle ?? "block"];
  const texts = set.map((mode) => (mode ? `\x1b[?${mode}h` : ""));
  if (modes.insertMode) texts.push("\x1b[4h");
  if (options.convertEol) texts.push("\x1b[20h");
  if (!modes.wraparoundMode) texts.push("\x1b[?7l");
  if (coreService.isCursorHidden) texts.push("\x1b[?25l");
  texts.push(`\x1b[${form - (options.cursorBlink ? 1 : 0)} q`);
  return texts.join("");
}
