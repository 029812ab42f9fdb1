import { setTimeout as wait } from "node:timers/promises";
import type { DesktopProgram } from "../../helpers/desktop-program.ts";

export interface Traffic {
  /** Messages to Chromium. */
  sent: number;
  /** Of these, what pages of the program get from the shell. */
  delivered: number;
  /** What it has told unasked, such as each message of a page to the shell. */
  told: number;
  /** Of these, the calls of pages to the shell. */
  calls: number;
  /** Keys that pages tell of. */
  keys: number;
}

/** Runs in the program before its own code. */
const meterOf = (word: string) => `
import childProcess from "node:child_process";
import { syncBuiltinESMExports } from "node:module";
const { spawn } = childProcess;
const counted = { sent: 0, delivered: 0, told: 0, calls: 0, keys: 0 };
childProcess.spawn = (...request) => {
  const child = spawn(...request);
  const [, , , output, input] = child.stdio;
  if (!output || !input) return child;
  const write = output.write;
  const word = ${JSON.stringify(word)};
  output.write = (...parts) => {
    const text = String(parts[0]);
    // Now and then the program asks whether a page hangs, whatever else it does.
    if (text.includes(word) && !text.includes('"expression":"0"')) counted.sent++;
    if (text.includes("deliver(")) counted.delivered++;
    return write.apply(output, parts);
  };
  input.on("data", (data) => {
    if (!String(data).includes(word)) return;
    counted.told += String(data).split('{"method":').length - 1;
    // Now and then the client asks how much memory it takes and how its tabs are, and their pages tell the same.
    counted.calls += String(data)
      .split('{"method":"Runtime.bindingCalled"')
      .slice(1)
      .filter((call) => !/"(memory|memory:sample|tab:nativeSignals)\\\\"/.test(call)).length;
    counted.keys += String(data).split('"payload":"{\\\\"type\\\\":\\\\"key').length - 1;
  });
  return child;
};
syncBuiltinESMExports();
process.on("SIGUSR2", () => console.log("traffic " + JSON.stringify(counted)));
`;

/** Counts what the program, once it is started, and its Chromium say to each other; with a word, what holds that. */
export function chromiumTraffic(program: DesktopProgram, word = "") {
  program.env.NODE_OPTIONS = `--import data:text/javascript,${encodeURIComponent(meterOf(word))}`;

  const read = async (): Promise<Traffic> => {
    const from = program.output.length;
    program.process?.kill("SIGUSR2");
    for (;;) {
      const [, counted] = /traffic (.*)\n/.exec(program.output.slice(from)) ?? [];
      if (counted) return JSON.parse(counted);
      await wait(20);
    }
  };
  return {
    /** Begins once nothing else is said. Whatever `act` causes comes within half a second. */
    async during(act: () => Promise<unknown>): Promise<Traffic> {
      let before = await read();
      for (let isQuiet = false; !isQuiet; ) {
        await wait(1000);
        const now = await read();
        isQuiet = now.sent === before.sent && now.told === before.told;
        before = now;
      }
      await act();
      await wait(500);
      const after = await read();
      return {
        sent: after.sent - before.sent,
        delivered: after.delivered - before.delivered,
        told: after.told - before.told,
        calls: after.calls - before.calls,
        keys: after.keys - before.keys,
      };
    },
  };
}
