/*
 * Reads the version from the package.json one directory above this module, afresh at each call.
 */
import { readFileSync } from "node:fs";

export function getRuntimeVersion() {
  return JSON.parse(readFileSync(new URL("../package.json", import.meta.url), "utf8")).version;
}
