import type { Terminal } from "@xterm/headless";
import { COLOR_ASKED, COLOR_SET, insidesOf } from "#shared/terminal/emulator-insides.ts";

/** Text, background and cursor come after all colours that have numbers. */
const NUMBERED = 256;
/** So many of the numbered ones are up to the theme. */
const NAMED = 16;

/** How many colours a theme has: the named ones, and those of text, background and cursor. */
export const THEME_COLORS = NAMED + 3;

const CUBE_STEPS = [0, 95, 135, 175, 215, 255];

type Color = readonly number[];

/** The colours of a shell: a program may ask for them, and change them. */
export class ScreenColors {
  /** Empty until somebody has looked at the shell: then nobody knows an answer. */
  private theme: Color[] = [];
  private readonly changed = new Map<number, Color>();

  constructor(terminal: Terminal, answer: (text: string) => void) {
    insidesOf(terminal)._inputHandler.onColor((changes) => {
      for (const { type, index, color } of changes) {
        if (index === undefined) this.restoreNumbered();
        else if (type === COLOR_SET && color) this.changed.set(index, color);
        else if (type !== COLOR_ASKED) this.changed.delete(index);
        else {
          const known = this.changed.get(index) ?? this.themeColor(index);
          if (known) answer(command(index, known));
        }
      }
    });
  }

  setTheme(colors: readonly string[]) {
    this.theme = colors.map((color) => [...Buffer.from(color.slice(1), "hex")]);
  }

  /** Takes back all changes, and makes those that hold. */
  draw(): string {
    const restored = [104, 110, 111, 112].map((code) => `\x1b]${code}\x1b\\`);
    const changes = Array.from(this.changed, ([index, color]) => command(index, color));
    return [...restored, ...changes].join("");
  }

  private restoreNumbered() {
    for (const index of [...this.changed.keys()]) if (index < NUMBERED) this.changed.delete(index);
  }

  private themeColor(index: number): Color | undefined {
    if (index >= NUMBERED) return this.theme[NAMED + index - NUMBERED];
    return index < NAMED ? this.theme[index] : fixedColor(index - NAMED);
  }
}

/** Of a cube with six steps a side, or of the greys behind it. */
function fixedColor(index: number): Color {
  const grey = 8 + 10 * (index - 216);
  if (index >= 216) return [grey, grey, grey];
  return [index / 36, index / 6, index].map((step) => CUBE_STEPS[Math.floor(step) % 6] ?? 0);
}

/** Sets a colour, and is also how a question for it is answered. */
function command(index: number, color: Color): string {
  const parts = color.map((part) => part.toString(16).padStart(2, "0").repeat(2));
  const name = index < NUMBERED ? `4;${index}` : 10 + index - NUMBERED;
  return `\x1b]${name};rgb:${parts.join("/")}\x1b\\`;
}
