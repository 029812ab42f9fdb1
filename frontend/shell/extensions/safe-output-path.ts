import { join, resolve, sep } from "node:path";

/** Of a file as an extension names it. Throws when that leads out of the folder. */
export function safeOutputPath(folder: string, name: string): string {
  const path = resolve(join(folder, name));
  const top = resolve(folder);
  if (path === top || path.startsWith(top + sep)) return path;
  throw new Error(`Unsafe extension filename: ${name}`);
}
