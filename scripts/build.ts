/*
 * Builds the pages, the service, the computer bundle and the desktop shell side by side into one
 * folder, `dist` unless the command names another.
 */
import { bundleComputer } from "#platform/computer/bundle.ts";
import { bundleService } from "#platform/service/bundle.ts";
import { beginBuild } from "./build-hash.ts";
import { buildPages } from "./build-pages.ts";
import { bundleShell } from "./shell.ts";
import { readBuildSettings } from "./vite/build-settings.ts";

const folder = process.argv[2] ?? "dist";

const endBuild = beginBuild(folder);
const settings = readBuildSettings();
console.info("Building the program, which takes about a minute.");
await Promise.all([
  buildPages(`${folder}/pages`),
  bundleService(`${folder}/service.js`, settings),
  bundleComputer(`${folder}/computer.js`, settings),
  bundleShell(`${folder}/desktop`, { isPackaged: false }),
]);
// A build that fails rejects the await above and ends the script, so this runs after four
// successes only.
endBuild();
