import { readFileSync } from "node:fs";
import { parseEnv } from "node:util";
import manifest from "../../package.json" with { type: "json" };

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
  const settings = Object.entries({ ...committed, APP_VERSION: manifest.version });
  return Object.fromEntries(settings.map(([name, value]) => [name, process.env[name] ?? value]));
}
