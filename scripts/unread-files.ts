import { importsOf } from "./import-table.ts";

/** Nobody names what the compiler finds by itself, and what the gallery takes with its folder. */
const isFound = /\.d\.ts$|^frontend\/src\/gallery\/sections\//;

/** Code that no other file names, by an import or as a program to build. The texts are those of all files that could. */
export function unreadFiles(texts: Map<string, string>): string[] {
  const readers = new Map<string, Set<string>>();
  for (const [path, text] of texts) {
    for (const [, name = ""] of text.matchAll(/["'`/]([\w.-]+?)(?:\.tsx?)?(?=["'`\s])/g)) {
      readers.set(name, (readers.get(name) ?? new Set()).add(path));
    }
  }
  return [...texts.keys()].filter((path) => {
    const [, name = ""] = /([^/]+)\.tsx?$/.exec(path) ?? [];
    if (!name || name.endsWith(".test") || isFound.test(path)) return false;
    return ![...(readers.get(name) ?? [])].some((reader) => reader !== path);
  });
}

/** Tools that run beside the code. */
const runByName = new Set(["@biomejs/biome", "@types/node", "happy-dom", "tsx", "typescript"]);

/** The packages of `package.json` that no file imports. */
export function unreadPackages(texts: Map<string, string>): string[] {
  const { dependencies, devDependencies } = JSON.parse(texts.get("package.json") ?? "{}");
  const imported = new Set(
    [...texts].flatMap(([path, text]) =>
      importsOf(path, text).map(({ specifier }) => /^(@[^/]+\/)?[^/]*/.exec(specifier)?.[0]),
    ),
  );
  return Object.keys({ ...dependencies, ...devDependencies }).filter((name) => {
    const typed = name.replace(/^@types\/(?:(\w+)__)?/, (_, scope) => (scope ? `@${scope}/` : ""));
    return !imported.has(typed) && !runByName.has(name);
  });
}
