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

/** A package reads the first. The others stand in a sample text. */
const readElsewhere = new Set(["decodeHTMLStrict", "plants", "byHeight"]);

/** Tools that run beside the code, and an extension that a test installs. */
const runByName = new Set([
  ...["@biomejs/biome", "@duckduckgo/autoconsent", "@types/node", "happy-dom", "tsx", "typescript"],
]);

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

const exported =
  /^export (?:abstract |async )*(?:const|let|function\*?|class|type|interface) (\w+)/gm;

/** What files export and nothing names again, not even the file itself. */
export function unreadExports(texts: Map<string, string>): string[] {
  const counts = new Map<string, number>();
  for (const text of texts.values()) {
    for (const [word] of text.matchAll(/\w+/g)) counts.set(word, (counts.get(word) ?? 0) + 1);
  }
  return [...texts].flatMap(([path, text]) =>
    Array.from(text.matchAll(exported), ([, name = ""]) => name)
      .filter((name) => counts.get(name) === 1 && !readElsewhere.has(name))
      .map((name) => `${path}: nothing uses ${name}`),
  );
}
