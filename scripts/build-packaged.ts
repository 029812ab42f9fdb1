import { bundleComputer } from "#platform/computer/bundle.ts";
import { buildPages } from "./build-pages.ts";
import { bundleShell } from "./shell.ts";

// The desktop program with its pages inside. `API_URL` and `SYNC_SERVICE_URL` name its service.

const folder = process.argv[2] ?? "dist/packaged";

await Promise.all([
  buildPages(`${folder}/dist`),
  bundleComputer(`${folder}/computer.js`),
  bundleShell(folder, { isPackaged: true }),
]);
