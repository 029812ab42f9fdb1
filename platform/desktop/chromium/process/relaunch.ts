import { spawn } from "node:child_process";

/** What a program says to the one that has started it, and lives as long. */
export const relaunchMessage = "relaunch";

/** Starts the next process of this program, or has the one do it that follows this one. */
export async function startAnew([program = "", ...args]: string[]) {
  const { connected, send } = process;
  if (connected && send) {
    await new Promise((resolve) => send.call(process, relaunchMessage, resolve));
  } else {
    const child = spawn(program, args, { detached: true, stdio: "inherit" });
    child.on("error", (error) =>
      console.error(`The program does not start again: ${error.message}`),
    );
    child.unref();
  }
}
