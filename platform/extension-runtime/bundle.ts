import { cpSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { build } from "esbuild";

const source = join(import.meta.dirname, "src");

/** The modules that the shell loads one by one. */
const modules = ["runtime-version", "logger", "ipc-client"];

/** Writes the package as plain JavaScript, with all that it needs. */
export async function bundleExtensionRuntime(folder: string): Promise<void> {
  const outdir = join(folder, "src");
  await build({
    entryPoints: modules.map((name) => join(source, `${name}.ts`)),
    outdir,
    bundle: true,
    platform: "node",
    format: "esm",
    target: "node20",
    splitting: true,
    logLevel: "warning",
  });
  cpSync(join(source, "chrome-api-contract.json"), join(outdir, "chrome-api-contract.json"));
  writeFileSync(join(folder, "package.json"), JSON.stringify({ type: "module" }));
}
