import type { Terminal } from "@xterm/headless";
import { colorAsked, colorSet, insidesOf } from "#shared/terminal/emulator-insides.ts";

/** Text, background and cursor come after all colours that have numbers. */
const numberedColors = 256;
/** So many of the numbered ones are up to the theme. */
const namedColors = 16;

/** How many colours a theme has: the named ones, and those of text, background and cursor. */
export const themeColors = namedColors + 3;

const cubeSteps = [0, 95, 135, 175, 215, 255];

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
        else if (type === colorSet && color) this.changed.set(index, color);
        else if (type !== colorAsked) this.changed.delete(index);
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
    for (const index of [...this.changed.keys()])
      if (index < numberedColors) this.changed.delete(index);
  }

  private themeColor(index: number): Color | undefined {
    if (index >= numberedColors) return this.theme[namedColors + index - numberedColors];
    return index < namedColors ? this.theme[index] : fixedColor(index - namedColors);
  }
}

/** Of a cube with six steps a side, or of the greys behind it. */
function fixedColor(index: number): Color {
  const grey = 8 + 10 * (index - 216);
  if (index >= 216) return [grey, grey, grey];
  return [index / 36, index / 6, index].map((step) => cubeSteps[Math.floor(step) % 6] ?? 0);
}

/** Sets a colour, and is also how a question for it is answered. */
function command(index: number, color: Color): string {
  const parts = color.map((part) => part.toString(16).padStart(2, "0").repeat(2));
  const name = index < numberedColors ? `4;${index}` : 10 + index - numberedColors;
  return `\x1b]${name};rgb:${parts.join("/")}\x1b\\`;
}
