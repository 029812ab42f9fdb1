import { build } from "vite";
import { bundleComputer } from "#platform/computer/bundle.ts";
import { pagesConfig } from "./pages.ts";
import { bundleShell } from "./shell.ts";

// The desktop program with its pages inside. `API_URL` and `SYNC_SERVICE_URL` name its service.

const folder = process.argv[2] ?? "dist/packaged";

await Promise.all([
  build({ ...pagesConfig(`${folder}/dist`), logLevel: "warn" }),
  bundleComputer(`${folder}/computer.js`),
  bundleShell(folder, { isPackaged: true }),
]);
