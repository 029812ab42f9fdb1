import { existsSync, readdirSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path/posix";

/** Who may import whom; a file follows the first rule that its path begins with. */
const rules: { from: string; may: string[] }[] = [
  // The start-up file of a process chooses its implementations.
  { from: "frontend/src/runtime.ts", may: [""] },
  { from: "shared/", may: ["shared/", "locales/"] },
  { from: "frontend/src/", may: ["shared/", "frontend/src/"] },
  { from: "frontend/shell/", may: ["shared/", "frontend/shell/", "platform/*/contract.ts"] },
  { from: "platform/*/", may: ["shared/types/", "shared/sync/", "platform/*/"] },
];

/** Tests may start the stand-ins they need, whatever they test. */
const testsMay = ["platform/", "tests/"];

const aliases: Record<string, string> = JSON.parse(readFileSync("package.json", "utf8")).imports;

const importPattern =
  /\b(?:from|import)\s*\(?\s*["']([.#][^"']*)["']|\bnew URL\(\s*["'](\.[^"']*)["']/g;

/** The path in this project that an import names, relative to its root. */
function resolveImport(file: string, specifier: string): string {
  if (!specifier.startsWith("#")) return join(dirname(file), specifier);
  const alias = Object.keys(aliases).find((name) => specifier.startsWith(name.slice(0, -1)));
  if (!alias) return specifier;
  return join((aliases[alias] as string).replace("*", specifier.slice(alias.length - 1)));
}

/** Fills the `*` of a pattern with the folder that stands there in the importing file's path. */
function allows(pattern: string, file: string, target: string): boolean {
  const [, folder] = file.split("/");
  const own = file.startsWith("platform/") ? pattern.replace("*", folder as string) : pattern;
  return new RegExp(`^${own.replace("*", "[^/]+")}`).test(target);
}

const files = ["frontend", "shared", "platform"]
  .filter((folder) => existsSync(folder))
  .flatMap((folder) => readdirSync(folder, { recursive: true }).map((path) => `${folder}/${path}`))
  .filter((path) => /\.tsx?$/.test(path));

let failures = 0;
for (const file of files) {
  const rule = rules.find(({ from }) => allows(from, file, file));
  if (!rule) continue;
  const may = /\.test\.tsx?$/.test(file) ? [...rule.may, ...testsMay] : rule.may;
  const source = readFileSync(file, "utf8");
  for (const match of source.matchAll(importPattern)) {
    const target = resolveImport(file, (match[1] ?? match[2]) as string);
    if (may.some((pattern) => allows(pattern, file, target))) continue;
    const line = source.slice(0, match.index).split("\n").length;
    console.error(`${file}:${line}: may not import ${target} (see docs/architecture.md)`);
    failures++;
  }
}
process.exitCode = failures ? 1 : 0;
