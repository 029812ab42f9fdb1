import { createRequire } from "node:module";
import type { Terminal } from "@xterm/headless";
import { commandEnd, inputDone, onCommandEnd, onInputDone } from "#shared/terminal/command-end.ts";
import { drawScreen, drawTerminal, endPrograms } from "#shared/terminal/draw-terminal.ts";
import { scrollbackLines, setUpEmulator } from "#shared/terminal/set-up-emulator.ts";
import { ScreenColors } from "./screen-colors.ts";

/** An `import` of this package finds other names in each tool that runs this file. */
const require = createRequire(import.meta.url);

/**
 * Draws what a shell writes, for whoever comes later. It is also the one that answers when a program asks its terminal
 * something: it is there without any window too, and there is only one.
 */
export class Screen {
  private readonly colors: ScreenColors;
  /** Says to whoever comes later, too, that its command has ended. */
  private endMark = "";
  /** Who could not take all of a long output may have missed that its shell is done. */
  private doneMark = "";

  private constructor(
    private readonly terminal: Terminal,
    answer: (text: string) => void,
  ) {
    setUpEmulator(terminal);
    terminal.onData(answer);
    this.colors = new ScreenColors(terminal, answer);
    onCommandEnd(terminal, (code) => {
      this.endMark = `\x1b]${commandEnd};D;${code}\x07`;
    });
    onInputDone(terminal, () => {
      this.doneMark = `\x1b]${inputDone};D\x07`;
    });
  }

  static create(
    { cols, rows }: { cols: number; rows: number },
    answer: (text: string) => void = () => {},
  ): Screen {
    // It is large, and many a computer never has a shell.
    const headless: typeof import("@xterm/headless") = require("@xterm/headless");
    const options = { cols, rows, scrollback: scrollbackLines, allowProposedApi: true };
    return new Screen(new headless.Terminal(options), answer);
  }

  write(data: string, onDrawn?: () => void) {
    this.terminal.write(data, onDrawn);
  }

  /** Its shell has something to do again. */
  noteTyped() {
    this.doneMark = "";
  }

  /** The colours of the window in which the shell was used last. */
  setTheme(colors: readonly string[]) {
    this.colors.setTheme(colors);
  }

  /** Draws at once what the shell leaves behind when it ends now. */
  drawEnded(): string {
    return drawTerminal(this.terminal) + endPrograms(this.terminal);
  }

  /** A text that draws the screen, and the lines above it, as they are after all that was written up to now. */
  draw(): Promise<string> {
    return this.onceDrawn(() => {
      return drawTerminal(this.terminal) + this.colors.draw() + this.endMark + this.doneMark;
    });
  }

  /** The same with nothing but the screen. */
  glimpse(): Promise<string> {
    return this.onceDrawn(() => drawScreen(this.terminal));
  }

  private onceDrawn(draw: () => string): Promise<string> {
    return new Promise((resolve) => {
      this.terminal.write("", () => resolve(draw()));
    });
  }
}
