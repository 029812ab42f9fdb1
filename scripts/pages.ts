import { resolve } from "node:path";
import react from "@vitejs/plugin-react";
import type { InlineConfig } from "vite";
import { defineBuildSettings } from "./vite/build-settings.ts";
import { decorators } from "./vite/decorators.ts";
import { documentParts } from "./vite/document.ts";
import { messageCatalogs, messageMacros } from "./vite/messages.ts";

/** How the pages are built, for the service and for development alike. */
export function pagesConfig(outFolder = "dist/pages"): InlineConfig {
  return {
    configFile: false,
    root: resolve("frontend"),
    define: defineBuildSettings(),
    plugins: [messageMacros(), messageCatalogs(), decorators(), documentParts(), react()],
    resolve: { alias: chosenModules() },
    worker: {
      format: "es",
      rolldownOptions: { output: { chunkFileNames: "assets/worker-[name]-[hash].js" } },
    },
    // It finds its WebAssembly file by its own address.
    optimizeDeps: { exclude: ["@sqlite.org/sqlite-wasm"] },
    build: {
      outDir: resolve(outFolder),
      emptyOutDir: true,
      target: "es2022",
      sourcemap: true,
    },
  };
}

/** A build may name a module that talks to a real analytics service. */
function chosenModules(): Record<string, string> {
  const sdk = process.env.ANALYTICS_SDK_MODULE;
  return sdk ? { "#platform/analytics/sdk.ts": resolve(sdk) } : {};
}
