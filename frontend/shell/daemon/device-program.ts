import { spawn } from "node:child_process";
import { once } from "node:events";
import { toError } from "#shared/to-error.ts";

/** Runs the program of this device until it ends, and answers why; null when it ended as it should. */
export type RunDeviceProgram = (home: string) => Promise<string | null>;

const MAX_REASON_LENGTH = 2000;

/** It ends with this process, however that goes: by the end of the channel. */
export function deviceProgram(script: string, appVersion: string): RunDeviceProgram {
  return async (home) => {
    let printed = "";
    try {
      const args = ["--device", "--home", home, "--app-version", appVersion];
      const child = spawn(process.execPath, [script, ...args], {
        stdio: ["ignore", "ignore", "pipe", "ipc"],
      });
      child.stderr?.on("data", (text) => {
        printed = `${printed}${text}`.slice(-MAX_REASON_LENGTH);
      });
      const [code, signal] = await once(child, "exit");
      if (code === 0) return null;
      return printed.trim() || `It ended with ${signal ?? `code ${code}`}.`;
    } catch (error) {
      return toError(error).message;
    }
  };
}
