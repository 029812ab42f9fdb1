import { homedir } from "node:os";
import { runProcess } from "#shared/device/run-process.ts";
import type { Environment } from "./environment.ts";

/** Whoever's shell waits for something at its start has the first command wait as long. */
const answerMs = 10_000;

/** What was installed since is found by then. */
const holdsMs = 600_000;

/** Stands in no variable. `awk` writes it in octal digits. */
const mark = "\x1e";

/** Has the shell name its variables by a program, since not every shell writes them in the same way. */
const question = `awk 'BEGIN { printf "\\036"; for (name in ENVIRON) printf "%s=%s\\036", name, ENVIRON[name] }'`;

/** They tell of the very shell that was asked, or of `awk`. */
const ofShell = /^(_|PWD|OLDPWD|SHLVL|AWK(LIB)?PATH)$/;

/** Programs on macOS start without what the user's profile sets. */
export const profileOptions = () => (process.platform === "darwin" ? ["-l"] : []);

/**
 * Answers the environment as a terminal has it: the desktop starts programs without what the settings of the user's shell
 * add, such as the folders of `nvm` and `pyenv` in PATH. That shell is asked when the first command needs it, and later
 * now and then, while commands go by what it has said before. Answers the given environment itself while it has said nothing.
 */
export function withUserEnvironment(
  environment: Environment,
  now = Date.now,
): () => Promise<Environment> {
  let known: Environment | Promise<Environment> | undefined;
  let askedAt = 0;
  return async () => {
    if (!known || now() - askedAt >= holdsMs) {
      askedAt = now();
      const asked = askShell(environment);
      known ??= asked;
      void asked.then((found) => {
        if (found.PATH) known = found;
      });
    }
    const found = await known;
    return found.PATH ? { ...found, ...environment, PATH: found.PATH } : environment;
  };
}

/** Empty when the shell says nothing, as one that starts another program in its place. */
async function askShell(environment: Environment): Promise<Environment> {
  const { SHELL = "/bin/sh" } = environment;
  const { stdout } = await runProcess(SHELL, [...profileOptions(), "-ic", question], {
    cwd: homedir(),
    env: environment,
    timeoutMs: answerMs,
  });
  // What the shell prints by itself stands around them.
  const variables = stdout.split(mark).slice(1, -1);
  const named = variables.map((text) => [text.replace(/=.*/s, ""), text.replace(/^.*?=/s, "")]);
  return Object.fromEntries(named.filter(([name = ""]) => !ofShell.test(name)));
}
