import type { Terminal } from "@xterm/headless";

/**
 * An operating system command that no program uses. It says how the command has ended that a terminal was opened for; a
 * shell on another machine, which `ssh` has opened there, must not end that.
 */
export const commandEnd = 7056;

/** By this one many shells say that they are done with what was typed. */
export const inputDone = 133;

/** Calls back with the exit code. */
export function onCommandEnd(terminal: Terminal, listener: (code: number) => void) {
  terminal.parser.registerOscHandler(commandEnd, (text) => {
    const [, code] = /^D;(\d+)$/.exec(text) ?? [];
    if (code) listener(Number(code));
    return true;
  });
}

export function onInputDone(terminal: Terminal, listener: () => void) {
  terminal.parser.registerOscHandler(inputDone, (text) => {
    if (/^D(;|$)/.test(text)) listener();
    return true;
  });
}
