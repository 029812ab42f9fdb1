import type { Terminal } from "@xterm/headless";

/** The operating system command by which shells say how what was asked of them has ended. */
export const commandEnd = 133;

/** Calls back with the exit code. */
export function onCommandEnd(terminal: Terminal, listener: (code: number) => void) {
  terminal.parser.registerOscHandler(commandEnd, (text) => {
    const [, code] = /^D;(\d+)$/.exec(text) ?? [];
    if (code) listener(Number(code));
    return true;
  });
}
