import { cpSync } from "node:fs";
import { dirname, join } from "node:path";
import { build } from "esbuild";
import { programBuild } from "#shared/device/program-build.ts";

/** They have files of their own, or most starts need none of them. */
const external = [
  "@electric-sql/pglite",
  "@electric-sql/pglite-tools",
  "html-to-text",
  "node-sqlite3-wasm",
  "openai",
  "pg",
];

/**
 * Writes the service as one file that Node.js runs; the built pages belong beside it in `pages/`, and it
 * finds the samples of extensions, the template of new apps and the program for old databases there. By their
 * `settings` its search tells the same links from text as they do.
 */
export async function bundleService(
  outfile: string,
  settings: Record<string, string>,
): Promise<void> {
  await build({
    ...programBuild,
    entryPoints: [`${import.meta.dirname}/main.ts`],
    outfile,
    external,
    define: { "import.meta.env": JSON.stringify(settings) },
  });
  await bundlePostgres(join(dirname(outfile), "postgres.js"));
  const template = join(dirname(outfile), "template");
  cpSync(`${import.meta.dirname}/apps/template`, template, { recursive: true });
  const extensions = join(dirname(outfile), "web-store");
  cpSync(`${import.meta.dirname}/web-store/samples`, extensions, { recursive: true });
}

/** It finds its packages in the checkout. */
export async function bundlePostgres(outfile: string): Promise<void> {
  const entryPoints = [`${import.meta.dirname}/databases/old-database-program.ts`];
  await build({ ...programBuild, entryPoints, outfile, external });
}
