import { rmSync } from "node:fs";
import { build } from "vite";
import { pagesConfig } from "./pages.ts";
import { panelPageConfig } from "./panel-page.ts";

/** All pages of the program in one folder, which the service and the packaged program serve. */
export async function buildPages(folder: string) {
  rmSync(folder, { recursive: true, force: true });
  const client = pagesConfig(folder);
  await Promise.all([
    build({ ...client, build: { ...client.build, emptyOutDir: false }, logLevel: "warn" }),
    build({ ...panelPageConfig(folder), logLevel: "warn" }),
  ]);
}
