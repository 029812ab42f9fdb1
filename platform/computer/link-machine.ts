import { spawn } from "node:child_process";
import { homedir } from "node:os";
import { z } from "zod";
import { ownStreams } from "#shared/device/kept-files.ts";
import { COMPUTER_TOKEN_VARIABLE } from "#shared/types/computer-line.ts";

const credentials = z.object({
  computerId: z.string(),
  label: z.string(),
  machineToken: z.string(),
});

/** Makes this machine the computer that an install token stands for, and leaves the program behind that serves it. */
export async function linkMachine(url: string, token: string) {
  const answer = await fetch(`${url}/install`, { method: "POST", body: JSON.stringify({ token }) });
  const body = await answer.json();
  if (!answer.ok) throw new Error(body.error);
  const { computerId, label, machineToken } = credentials.parse(body);
  const script = process.argv[1] as string;
  const env = { ...process.env, [COMPUTER_TOKEN_VARIABLE]: machineToken };
  leaveProgram([script, "--service", url, "--computer", computerId], env);
  console.log(`This machine is "${label}" now, until that is removed from its space.`);
}

/** Starts a program that goes on when this one has ended, and its terminal is closed. */
export function leaveProgram(args: string[], env: NodeJS.ProcessEnv) {
  const stdio = ownStreams("ignore", "ignore", "ignore");
  const options = { cwd: homedir(), env, detached: true, stdio };
  spawn(process.execPath, args, options).unref();
}
