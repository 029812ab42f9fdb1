import { cpSync, existsSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { build } from "esbuild";
import { bundleComputer, loadedPackages } from "#platform/computer/bundle.ts";
import { launchers } from "#platform/desktop/updates/chosen-program.ts";
import { buildPages } from "./build-pages.ts";
import { bundleShell } from "./shell.ts";
import { readBuildSettings } from "./vite/build-settings.ts";

/** The packages that the scripts of the program load by name while they run, with what these need. */
const packages = {
  shell: ["decode-ico", "jpeg-js", "pngjs", "semver", "x11", "yaml"],
  computer: loadedPackages,
};

/** Writes the whole program into a folder, from which it runs wherever that lies. */
export async function packageProgram(folder: string) {
  // They were loaded for another build.
  rmSync(join(folder, "versions"), { recursive: true, force: true });
  const settings = readBuildSettings();
  await Promise.all([
    buildPages(join(folder, "dist")),
    bundleComputer(join(folder, "computer-program.js"), settings),
    bundleShell(folder, { isPackaged: true }),
    ...Object.entries(launchers).map(([launcher, script]) =>
      build({
        entryPoints: ["platform/desktop/updates/launcher.ts"],
        outfile: join(folder, launcher),
        bundle: true,
        platform: "node",
        format: "esm",
        target: "node20",
        logLevel: "warning",
        define: {
          LAUNCHER: JSON.stringify(`/${launcher}`),
          SCRIPT: JSON.stringify(script),
          VERSION: JSON.stringify(settings.APP_VERSION),
        },
      }),
    ),
  ]);
  for (const name of Object.values(packages).flat()) copyPackage(name, folder);
}

/** With all that it depends on. Some of that is there for one system only. */
function copyPackage(name: string, folder: string) {
  const source = join("node_modules", name);
  const target = join(folder, source);
  if (existsSync(target) || !existsSync(source)) return;
  cpSync(source, target, { recursive: true });
  const manifest = JSON.parse(readFileSync(join(source, "package.json"), "utf8"));
  const needed = { ...manifest.dependencies, ...manifest.optionalDependencies };
  for (const other of Object.keys(needed)) copyPackage(other, folder);
}
