import { bundleComputer } from "#platform/computer/bundle.ts";
import { bundleService } from "#platform/service/bundle.ts";
import { buildPages } from "./build-pages.ts";
import { bundleShell } from "./shell.ts";
import { readBuildSettings } from "./vite/build-settings.ts";

const folder = process.argv[2] ?? "dist";

console.info("Building the program, which takes about a minute.");
await Promise.all([
  buildPages(`${folder}/pages`),
  bundleService(`${folder}/service.js`, readBuildSettings()),
  bundleComputer(`${folder}/computer.js`),
  bundleShell(`${folder}/desktop`, { isPackaged: false }),
]);
