import { readFileSync } from "node:fs";
import { join } from "node:path";
import { attempt } from "#shared/attempt.ts";
import { parseRecord, textOf } from "#shared/json.ts";

export type BuildEnv = Record<string, unknown>;

interface EnvSources {
  buildEnv?: BuildEnv;
  isPackaged: boolean;
  env?: Record<string, string | undefined>;
}

/** What the build has written beside the main script. */
export function readBuildEnv(folder: string): BuildEnv {
  return parseRecord(attempt(() => readFileSync(join(folder, "build-env.json"), "utf8"))) ?? {};
}

export function resolveTovaneEnv({ buildEnv = {}, isPackaged, env = process.env }: EnvSources) {
  return env.TOVANE_ENV || textOf(buildEnv.TOVANE_ENV) || (isPackaged ? "prod" : null);
}

/** Fills the blanks of the environment from the build, so that everybody reads one source. */
export function stampBuildEnv({ buildEnv = {}, isPackaged, env = process.env }: EnvSources) {
  for (const [name, value] of Object.entries(buildEnv)) {
    if (value !== null && value !== undefined) env[name] ||= String(value);
  }
  const tovaneEnv = resolveTovaneEnv({ buildEnv, isPackaged, env });
  if (!tovaneEnv) throw new Error("TOVANE_ENV is required");
  env.TOVANE_ENV = tovaneEnv;
  return tovaneEnv;
}
