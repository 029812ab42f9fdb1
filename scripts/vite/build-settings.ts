import { readFileSync } from "node:fs";
import { parseEnv } from "node:util";

/** The settings of `build.env`, as the environment overrides them. */
export function readBuildSettings(): Record<string, string> {
  const committed = parseEnv(readFileSync(new URL("../../build.env", import.meta.url), "utf8"));
  return Object.fromEntries(
    Object.entries(committed).map(([name, value]) => [name, process.env[name] ?? value ?? ""]),
  );
}

/** Fixes the settings into the page; its code reads them from `import.meta.env`. */
export function defineBuildSettings(): Record<string, string> {
  return Object.fromEntries(
    Object.entries(readBuildSettings()).map(([name, value]) => [
      `import.meta.env.${name}`,
      JSON.stringify(value),
    ]),
  );
}
