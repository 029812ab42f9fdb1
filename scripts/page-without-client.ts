import { resolve } from "node:path";
import type { InlineConfig, Plugin } from "vite";
import { pagesConfig } from "./pages.ts";

const clientFile = resolve("frontend/src/runtime.ts");
const clientClass = resolve("shared/runtime/app-runtime.ts");

interface PageWithoutClient {
  document: string;
  /** The module that takes the place of the client there. */
  standIn: string;
}

/** In which the desktop program draws the panels of a window. */
export const panelPage: PageWithoutClient = {
  document: "frontend/overlay/index.html",
  standIn: "frontend/src/overlay/page/panel-runtime.ts",
};

/** In the voice assistant's window. */
export const ambientPage: PageWithoutClient = {
  document: "frontend/ambient/index.html",
  standIn: "frontend/src/ambient/ambient-runtime.ts",
};

/** What such a page is made of is made for the client too, and would start a second one there. */
const withoutClient = (standIn: string): Plugin => ({
  name: "without-client",
  enforce: "pre",
  async resolveId(source, importer) {
    if (!source.endsWith("runtime.ts")) return null;
    const found = await this.resolve(source, importer, { skipSelf: true });
    return found?.id === clientFile ? resolve(standIn) : null;
  },
  load(id) {
    if (id === clientClass) this.error("This page must not hold a client.");
  },
});

/**
 * How a page is built that only the desktop program has. By itself, since it would else share files with the client,
 * and run all that lies in them.
 */
export function pageWithoutClientConfig(
  { document, standIn }: PageWithoutClient,
  outFolder: string,
): InlineConfig {
  const config = pagesConfig(outFolder);
  return {
    ...config,
    plugins: [withoutClient(standIn), config.plugins],
    publicDir: false,
    build: {
      ...config.build,
      emptyOutDir: false,
      modulePreload: true,
      rolldownOptions: {
        ...config.build?.rolldownOptions,
        input: resolve(document),
        output: {},
      },
    },
  };
}
