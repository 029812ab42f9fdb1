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
