/*
 * Empties one folder and lets several Vite builds fill it side by side: the client's, and one for
 * each page that does without the client.
 */
import { rmSync } from "node:fs";
import { build } from "vite";
import { ambientPage, pageWithoutClientConfig, panelPage } from "./page-without-client.ts";
import { pagesConfig } from "./pages.ts";
import { readBuildSettings } from "./vite/build-settings.ts";

/** All pages of the program in one folder, which the service and the packaged program serve. */
export async function buildPages(folder: string) {
  // Emptied once, before the builds start. They run at the same time, so a build that emptied the
  // folder itself could delete what another had just written.
  rmSync(folder, { recursive: true, force: true });
  const client = pagesConfig(folder);
  const hasAmbientWindow = readBuildSettings().AMBIENT_OVERLAY_ENABLED;
  const pagesWithoutClient = hasAmbientWindow ? [panelPage, ambientPage] : [panelPage];
  await Promise.all([
    build({ ...client, build: { ...client.build, emptyOutDir: false }, logLevel: "warn" }),
    ...pagesWithoutClient.map((page) =>
      build({ ...pageWithoutClientConfig(page, folder), logLevel: "warn" }),
    ),
  ]);
}
