import { execFileSync } from "node:child_process";
import { existsSync, readFileSync, statSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { parseEnv } from "node:util";
import manifest from "../../package.json" with { type: "json" };

/** One for all that this process builds. */
const buildNumber = numberOf(timeOfCommit() ?? statSync(inCheckout("package.json")).mtimeMs);

/**
 * Fixes the settings of `build.env` into the page, as the environment overrides them. The page's
 * code reads them from `import.meta.env`.
 */
export function defineBuildSettings(): Record<string, string> {
  return Object.fromEntries(
    Object.entries(readBuildSettings()).map(([name, value]) => [
      `import.meta.env.${name}`,
      JSON.stringify(value),
    ]),
  );
}

export function readBuildSettings(): Record<string, string> {
  const committed = parseEnv(readFileSync(new URL("../../build.env", import.meta.url), "utf8"));
  const stamped = { APP_VERSION: manifest.version, BUILD_NUMBER: buildNumber };
  const settings = Object.entries({ ...committed, ...stamped });
  return Object.fromEntries(settings.map(([name, value]) => [name, process.env[name] ?? value]));
}

/** Null without git, or for files that were copied without their history. */
function timeOfCommit(): number | null {
  const repository = inCheckout(".git");
  // A Mac without git would offer to install it.
  if (!existsSync(repository)) return null;
  try {
    // Named outright, the repository may also belong to another user.
    const args = [`--git-dir=${repository}`, "log", "-1", "--no-show-signature", "--format=%ct"];
    const seconds = execFileSync("git", args, { stdio: ["ignore", "pipe", "ignore"] });
    return Number(seconds) * 1000 || null;
  } catch {
    return null;
  }
}

/** The minute in UTC, as in 202701311859. */
function numberOf(time: number): string {
  return new Date(time).toISOString().replace(/\D/g, "").slice(0, 12);
}

function inCheckout(name: string): string {
  return fileURLToPath(new URL(`../../${name}`, import.meta.url));
}
