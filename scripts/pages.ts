import { resolve } from "node:path";
import react from "@vitejs/plugin-react";
import type { InlineConfig } from "vite";
import { defineBuildSettings } from "./vite/build-settings.ts";
import { decorators } from "./vite/decorators.ts";
import { documentParts } from "./vite/document.ts";
import { iconWeights } from "./vite/icon-weights.ts";
import { messageCatalogs, messageMacros } from "./vite/messages.ts";
import { shortStyles } from "./vite/short-styles.ts";
import { startChunks } from "./vite/start-chunks.ts";
import { filesToPreload, startFiles } from "./vite/start-files.ts";

/** Takes the place of packages that the markdown parser imports, and a page can do without. */
const forMarkdown = (file: string) => resolve("frontend/src/transcript/markdown", file);
const markdownParts = {
  entities: forMarkdown("named-characters.ts"),
  mdurl: forMarkdown("plain-addresses.ts"),
  "punycode.js": forMarkdown("plain-addresses.ts"),
};

/** On a busy machine every build would print where its time went. */
const checks = { bundlerTimings: false };

/** How the pages are built, for the service and for development alike. */
export function pagesConfig(outFolder = "dist/pages"): InlineConfig {
  return {
    configFile: false,
    root: resolve("frontend"),
    define: defineBuildSettings(),
    plugins: [
      messageMacros(),
      messageCatalogs(),
      decorators(),
      shortStyles(),
      iconWeights(),
      documentParts(),
      startFiles(),
      react(),
    ],
    resolve: { alias: { ...markdownParts, ...chosenModules() } },
    worker: {
      format: "es",
      // Their modules may have texts for the page.
      plugins: () => [messageMacros()],
      rolldownOptions: { checks, output: { chunkFileNames: "assets/worker-[name]-[hash].js" } },
    },
    optimizeDeps: {
      // It finds its WebAssembly file by its own address.
      exclude: ["@sqlite.org/sqlite-wasm"],
      // Only a worker imports it, and finding it late would reload the page.
      include: ["utif2"],
    },
    build: {
      outDir: resolve(outFolder),
      emptyOutDir: true,
      target: "es2022",
      sourcemap: true,
      // The largest come only when they are needed; what a start loads is measured by the bench.
      chunkSizeWarningLimit: Number.POSITIVE_INFINITY,
      modulePreload: { polyfill: false, resolveDependencies: filesToPreload },
      rolldownOptions: { checks, output: { codeSplitting: { groups: startChunks() } } },
    },
  };
}

/** A build may name a module that talks to a real analytics service. */
function chosenModules(): Record<string, string> {
  const sdk = process.env.ANALYTICS_SDK_MODULE;
  return sdk ? { "#platform/analytics/sdk.ts": resolve(sdk) } : {};
}
