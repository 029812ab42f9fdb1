import { join } from "node:path";
import { build } from "esbuild";

/** Writes what decides by compiled lists as a script, which calls itself `listRule`. */
export async function bundleListRule(outfile: string): Promise<void> {
  await build({
    entryPoints: [join(import.meta.dirname, "list-rule.ts")],
    outfile,
    bundle: true,
    minify: true,
    globalName: "listRule",
    target: "es2022",
    logLevel: "warning",
  });
}
