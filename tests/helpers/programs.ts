import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { bundleComputer } from "#platform/computer/bundle.ts";
import { bundlePostgres } from "#platform/service/bundle.ts";
import { quickStart } from "./service-process.ts";

/** The program of a computer as one file, for a service in a unit test. */
export const computerScript = builtOnce("computer", (file) =>
  bundleComputer(file, { BUILD_NUMBER: "1" }),
);

/** The program that reads databases of an earlier time, for a service whose databases run. */
export const postgresScript = builtOnce("postgres", bundlePostgres);

/**
 * The environment of another machine's user, whose home is the folder: it has no systemd, and the lines for cron lie in
 * the file "crontab". Without it a test would have its programs start with the machine that it runs on.
 */
export function machineEnvironment(home: string): NodeJS.ProcessEnv {
  const programs = join(home, "bin");
  mkdirSync(programs);
  const lines = `"${home}/crontab"`;
  const scripts = {
    systemctl: "exit 1",
    loginctl: "exit 1",
    crontab: `[ "$1" = - ] && exec cat >${lines}; cat ${lines} 2>/dev/null || { echo no crontab >&2; exit 1; }`,
  };
  for (const [name, script] of Object.entries(scripts)) {
    writeFileSync(join(programs, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  }
  const { XDG_CONFIG_HOME: _, ...environment } = process.env;
  return { ...environment, HOME: home, PATH: `${programs}:${process.env.PATH}` };
}

function builtOnce(name: string, bundle: (file: string) => Promise<void>): () => Promise<string> {
  let built: Promise<string> | undefined;
  const build = async () => {
    // From here it finds its packages.
    const file = `${import.meta.dirname}/../../node_modules/.cache/${name}-${process.pid}.mjs`;
    process.once("exit", () => rmSync(file, { force: true }));
    await bundle(file);
    // Whoever starts it passes it no options of Node.js.
    const flags = `for (const flag of ${JSON.stringify(quickStart)}) setFlagsFromString(flag);`;
    const start = `import { setFlagsFromString } from "node:v8";\n${flags}\n`;
    writeFileSync(file, start + readFileSync(file, "utf8"));
    return file;
  };
  return () => {
    built ??= build();
    return built;
  };
}
