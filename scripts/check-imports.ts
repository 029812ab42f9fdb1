import { existsSync, readdirSync, readFileSync } from "node:fs";
import { importFaults } from "./import-table.ts";

const faults = ["frontend", "shared", "platform"]
  .flatMap((folder) => readdirSync(folder, { recursive: true }).map((path) => `${folder}/${path}`))
  .filter((path) => /\.tsx?$/.test(path))
  .flatMap((path) => importFaults(path, readFileSync(path, "utf8"), existsSync));

for (const fault of faults) console.error(fault);
process.exitCode = faults.length ? 1 : 0;
