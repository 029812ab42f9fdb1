import { build } from "vite";
import { pagesConfig } from "./pages.ts";
import { bundleShell } from "./shell.ts";

// The desktop program with its pages inside. `API_URL` and `SYNC_SERVICE_URL` name its service.

const folder = process.argv[2] ?? "dist/packaged";

await Promise.all([
  build({ ...pagesConfig(`${folder}/dist`), logLevel: "warn" }),
  bundleShell(folder, { isPackaged: true }),
]);
