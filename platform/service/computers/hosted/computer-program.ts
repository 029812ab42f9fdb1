import { spawn } from "node:child_process";
import { nodeProgram } from "#shared/device/node-program.ts";
import { computerTokenVariable } from "#shared/types/computer-line.ts";
import type { MachineTokens } from "../../auth/machine-tokens.ts";
import type { TimerClock } from "../../contract.ts";
import { KeptProgram } from "../../kept-program.ts";

interface Program {
  script: string;
  serviceUrl: string;
  computerId: string;
  home: string;
  /** What the program remembers lies here. */
  stateFolder: string;
  /** The desktop program that it looks after, and the data folder by which that knows the service. */
  app: { script: string; SERVICE_DATA: string } | null;
}

/** The program of one computer. */
export function computerProgram(
  { app, computerId, home, script, serviceUrl, stateFolder }: Program,
  machineTokens: MachineTokens,
  clock: TimerClock,
): KeptProgram {
  const args = [script, "--service", serviceUrl, "--computer", computerId, "--home", home];
  args.push("--state", stateFolder);
  if (app) args.push("--app", app.script);
  return new KeptProgram(async () => {
    const token = await machineTokens.sign(computerId);
    return () => {
      // It ends with the pipe, however the service ends. Ctrl+C in the service's terminal is not for it.
      const child = spawn(nodeProgram(), args, {
        env: {
          ...process.env,
          ...(app && { SERVICE_DATA: app.SERVICE_DATA }),
          [computerTokenVariable]: token,
        },
        stdio: ["pipe", "ignore", "inherit"],
        detached: true,
      });
      child.stdin.on("error", () => {});
      return child;
    };
  }, clock);
}
