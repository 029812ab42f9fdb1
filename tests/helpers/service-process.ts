import { spawn } from "node:child_process";
import { once } from "node:events";
import { text } from "node:stream/consumers";

export interface ServiceProcess {
  url: string;
  data: string;
  pid: number | undefined;
  stop(signal?: NodeJS.Signals): Promise<void>;
}

/** For a program that lives for seconds, in which code that is compiled for speed does not pay. */
export const quickStart = ["--max-lazy", "--no-opt", "--liftoff-only"];

/** Runs a built service on a free port, or on a given one. */
export async function startService(options: {
  data: string;
  port?: number;
  script?: string;
  /** Of Node.js. */
  flags?: string[];
  /** More settings, such as `SERVICE_TOKEN_SECONDS`. */
  env?: Record<string, string>;
}): Promise<ServiceProcess> {
  const { data, port = 0, script = "dist/service.js", flags = [] } = options;
  const ownSettings = { SERVICE_PORT: String(port), SERVICE_DATA: data };
  const env = { ...process.env, SERVICE_DATABASE_PORT: "0", ...options.env, ...ownSettings };
  const child = spawn(process.execPath, [...flags, script], {
    env,
    stdio: ["ignore", "pipe", "pipe"],
  });
  const kill = () => child.kill();
  // A test run that fails leaves no service behind.
  process.once("exit", kill);
  child.once("exit", () => process.off("exit", kill));
  const printed = await Promise.race([once(child.stdout, "data"), text(child.stderr)]);
  const url = String(printed).trim();
  if (!url.startsWith("http")) throw new Error(`The service did not start: ${url}`);
  // It goes on to print sign-in codes, and would stop at a full pipe.
  child.stdout.resume();
  return {
    url,
    data,
    pid: child.pid,
    async stop(signal = "SIGTERM") {
      child.kill(signal);
      if (child.exitCode === null && child.signalCode === null) await once(child, "exit");
    },
  };
}
