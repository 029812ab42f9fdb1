import { spawn } from "node:child_process";
import { once } from "node:events";
import { manyThreads, nodeProgram } from "#shared/device/node-program.ts";
import { toError } from "#shared/to-error.ts";

/** What is to become of the program that the system starts without a desktop program. */
export type InstallationTask = "install" | "repair" | "uninstall";

/** Runs the program of this device, or a task of it, until it ends. Answers why; null when it ended as it should. */
export type RunDeviceProgram = (home: string, task?: InstallationTask) => Promise<string | null>;

const maxReasonLength = 2000;

/** It ends with this process, however that goes: by the end of the channel. */
export function deviceProgram(script: string, appVersion: string): RunDeviceProgram {
  return async (home, task) => {
    let printed = "";
    try {
      const args = ["--device", "--home", home, "--app-version", appVersion];
      if (task) args.push("--installed", task);
      const child = spawn(nodeProgram(), [script, ...args], {
        env: { ...manyThreads, ...process.env },
        stdio: ["ignore", "ignore", "pipe", "ipc"],
      });
      child.stderr?.on("data", (text) => {
        printed = `${printed}${text}`.slice(-maxReasonLength);
      });
      const [code, signal] = await once(child, "exit");
      if (code === 0) return null;
      return printed.trim() || `It ended with ${signal ?? `code ${code}`}.`;
    } catch (error) {
      return toError(error).message;
    }
  };
}
