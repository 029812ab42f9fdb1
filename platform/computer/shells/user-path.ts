import { homedir } from "node:os";
import { runProcess } from "#shared/device/run-process.ts";
import type { Environment } from "./environment.ts";

/** Whoever's shell waits for something at its start has the first command wait as long. */
const answerMs = 10_000;

/** What a shell prints by itself stands around these. */
const mark = "user-path";
const answer = new RegExp(`^${mark}\r?\n(.+)\r?\n${mark}$`, "m");

/** Programs on macOS start without what the user's profile sets. */
export const profileOptions = process.platform === "darwin" ? ["-l"] : [];

/**
 * Answers the environment with the PATH of a terminal: the desktop starts programs without what `nvm`, `pyenv` and others
 * add in the settings of the user's shell. That is asked once, when the first command needs it.
 */
export function withUserPath(environment: Environment): () => Promise<Environment> {
  let asked: Promise<Environment> | undefined;
  return async () => {
    asked ??= askShell(environment);
    return { ...environment, ...(await asked) };
  };
}

/** Empty when the shell says nothing, as one that starts another program in its place. */
async function askShell(environment: Environment): Promise<Environment> {
  const { SHELL = "/bin/sh" } = environment;
  // By a program, since not every shell writes its variables in the same way.
  const question = `echo "${mark}"; printenv PATH; echo "${mark}"`;
  const { stdout } = await runProcess(SHELL, [...profileOptions, "-ic", question], {
    cwd: homedir(),
    env: environment,
    timeoutMs: answerMs,
  });
  const [, PATH] = answer.exec(stdout) ?? [];
  return PATH ? { PATH } : {};
}
