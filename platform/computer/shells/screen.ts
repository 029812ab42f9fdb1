import { createRequire } from "node:module";
import type { Terminal } from "@xterm/headless";
import { characterWidths } from "#shared/terminal/character-widths.ts";

/** An `import` of these packages finds other names in each tool that runs this file. */
const require = createRequire(import.meta.url);

/** As many as the emulators of terminal tabs keep. */
const SCROLLBACK_LINES = 5000;

/** Clears the emulator with its modes and all lines above the screen. */
const RESET = "\x1bc";

/** Draws what a shell writes, for whoever comes later. */
export class Screen {
  private constructor(
    private readonly terminal: Terminal,
    private readonly serialize: () => string,
  ) {}

  static create(cols: number, rows: number): Screen {
    // They are large, and many a computer never has a shell.
    const headless: typeof import("@xterm/headless") = require("@xterm/headless");
    const serializing: typeof import("@xterm/addon-serialize") = require("@xterm/addon-serialize");
    const options = { cols, rows, scrollback: SCROLLBACK_LINES, allowProposedApi: true };
    const terminal = new headless.Terminal(options);
    terminal.unicode.register(characterWidths);
    terminal.unicode.activeVersion = characterWidths.version;
    const addon = new serializing.SerializeAddon();
    terminal.loadAddon(addon as unknown as Parameters<Terminal["loadAddon"]>[0]);
    return new Screen(terminal, () => addon.serialize());
  }

  write(data: string, onDrawn: () => void) {
    this.terminal.write(data, onDrawn);
  }

  resize(cols: number, rows: number) {
    this.terminal.resize(cols, rows);
  }

  /** A text that draws the screen as it is after all that was written up to now. */
  draw(): Promise<string> {
    return new Promise((resolve) => {
      this.terminal.write("", () => resolve(RESET + this.serialize()));
    });
  }
}
