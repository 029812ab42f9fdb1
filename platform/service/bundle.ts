import { cpSync } from "node:fs";
import { dirname, join } from "node:path";
import { build } from "esbuild";

/**
 * Writes the service as one file that Node.js runs; the built pages belong beside it in `pages/`, and it
 * finds the template of new apps there. By their
 * `settings` its search tells the same links from text as they do.
 */
export async function bundleService(
  outfile: string,
  settings: Record<string, string>,
): Promise<void> {
  await build({
    entryPoints: [`${import.meta.dirname}/main.ts`],
    outfile,
    define: { "import.meta.env": JSON.stringify(settings) },
    bundle: true,
    platform: "node",
    format: "esm",
    target: "node20",
    packages: "external",
    logLevel: "warning",
  });
  const template = join(dirname(outfile), "template");
  cpSync(`${import.meta.dirname}/apps/template`, template, { recursive: true });
}
