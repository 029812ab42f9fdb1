import { cpSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { build } from "esbuild";
import { bundleListRule } from "#platform/browser-engine/bundle.ts";
import { bundleExtensionRuntime } from "#platform/extension-runtime/bundle.ts";
import { updateKeys } from "./update-keys.ts";
import { readBuildSettings } from "./vite/build-settings.ts";

const icons = ["icon.png", "icon-dev.png", "icon-local.png"];

/**
 * Writes the desktop program into its resources folder; Node.js runs `shell/main.js` in it. A packaged
 * one also expects its pages there, in `dist/`.
 */
export async function bundleShell(folder: string, { isPackaged }: { isPackaged: boolean }) {
  const settings = readBuildSettings();
  if (isPackaged) settings.UPDATE_PUBLIC_KEY = updateKeys().publicKey;
  const define = {
    "import.meta.env": JSON.stringify(settings),
    CHECKOUT: JSON.stringify(isPackaged ? null : resolve(".")),
  };
  const common = { bundle: true, define, logLevel: "warning" } as const;
  await Promise.all([
    build({
      ...common,
      // What is started of a packaged program chooses the version that runs.
      entryPoints: { [isPackaged ? "program" : "main"]: "frontend/shell/main.ts" },
      outdir: join(folder, "shell"),
      platform: "node",
      format: "esm",
      target: "node20",
      // What comes by `import()` costs a start nothing.
      splitting: true,
    }),
    build({
      ...common,
      entryPoints: ["frontend/shell/bridge/page-bridges.ts"],
      outfile: join(folder, "shell/bridge.js"),
      globalName: "pageBridge",
      target: "es2022",
    }),
    build({
      ...common,
      entryPoints: ["frontend/shell/extensions/extension-fetcher.ts"],
      outdir: join(folder, "shell"),
      platform: "node",
      format: "esm",
      target: "node20",
    }),
    bundleListRule(join(folder, "shell/list-rule.js")),
    bundleExtensionRuntime(join(folder, "packages/extension-runtime")),
  ]);
  for (const icon of icons)
    cpSync(join("frontend/shell/icons", icon), join(folder, "public", icon));
  if (!isPackaged) return;
  const buildEnv = { TOVANE_ENV: settings.APP_ENV };
  writeFileSync(join(folder, "shell/build-env.json"), JSON.stringify(buildEnv));
}
