import { resolve } from "node:path";
import type { InlineConfig, Plugin } from "vite";
import { pagesConfig } from "./pages.ts";

const clientFile = resolve("frontend/src/runtime.ts");
const standIn = resolve("frontend/src/overlay/page/panel-runtime.ts");
const clientClass = resolve("shared/runtime/app-runtime.ts");

/** What panels are made of is made for the client too, and would start a second one in their page. */
const withoutClient: Plugin = {
  name: "without-client",
  enforce: "pre",
  async resolveId(source, importer) {
    if (!source.endsWith("runtime.ts")) return null;
    const found = await this.resolve(source, importer, { skipSelf: true });
    return found?.id === clientFile ? standIn : null;
  },
  load(id) {
    if (id === clientClass) this.error("The page of the panels must not hold a client.");
  },
};

/**
 * How the page is built in which the desktop program draws panels. By itself, since it would else share files with
 * the client, and run all that lies in them.
 */
export function panelPageConfig(outFolder: string): InlineConfig {
  const config = pagesConfig(outFolder);
  return {
    ...config,
    plugins: [withoutClient, config.plugins],
    publicDir: false,
    build: {
      ...config.build,
      emptyOutDir: false,
      modulePreload: true,
      rolldownOptions: {
        ...config.build?.rolldownOptions,
        input: resolve("frontend/overlay/index.html"),
        output: {},
      },
    },
  };
}
