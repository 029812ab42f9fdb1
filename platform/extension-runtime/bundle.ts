import { cpSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { build } from "esbuild";

const source = join(import.meta.dirname, "src");

/** The modules that the shell loads one by one. */
const modules = ["runtime-version", "logger", "ipc-client", "partition-runtime"];

/** What runs in the contexts of extensions. */
const contexts = ["content", "page", "site", "worker", "background"];

/** Writes the package as plain JavaScript, with all that it needs. */
export async function bundleExtensionRuntime(folder: string): Promise<void> {
  const outdir = join(folder, "src");
  const common = { bundle: true, logLevel: "warning" } as const;
  await Promise.all([
    build({
      ...common,
      entryPoints: modules.map((name) => join(source, `${name}.ts`)),
      outdir,
      platform: "node",
      format: "esm",
      target: "node20",
      splitting: true,
    }),
    build({
      ...common,
      entryPoints: contexts.map((name) => join(source, "chrome", `${name}.ts`)),
      outdir: join(outdir, "chrome"),
      target: "es2022",
      minify: true,
    }),
  ]);
  cpSync(join(source, "chrome-api-contract.json"), join(outdir, "chrome-api-contract.json"));
  writeFileSync(join(folder, "package.json"), JSON.stringify({ type: "module" }));
}
