import { transform } from "esbuild";
import type { Plugin } from "vite";

const helpersModule = "\0decorator-helpers";

/** A class that needs every helper which esbuild writes for decorators. */
const sample = `
  class Sample {
    @d accessor a = 1; @d b = 2; @d get c() { return 3 } @d e() {}
    @d #f = 4; @d #g() { return #f in this } h() { this.#f = this.#g(); this.#f++ }
  }`;

/**
 * Lowers standard decorators, which Vite leaves as they are. esbuild repeats some 2 KB of helpers
 * in every file; they are taken out into one module that all share.
 */
export function decorators(): Plugin {
  return {
    name: "decorators",
    enforce: "pre",
    resolveId: (id) => (id === helpersModule ? id : null),
    async load(id) {
      if (id !== helpersModule) return null;
      const { helpers, names } = splitHelpers((await lower(sample, "ts")).code);
      return `${helpers}\nexport { ${names.join(", ")} };`;
    },
    transform: {
      filter: { id: /\.tsx?$/, code: /^\s*@[a-z]/im },
      async handler(source, id) {
        const { code, map } = await lower(source, id.endsWith("x") ? "tsx" : "ts", id);
        const { helpers, names, own } = splitHelpers(code);
        if (!names.length) return { code, map };
        const parsedMap = JSON.parse(map);
        // Each removed line had an empty mapping; the import takes the place of one.
        parsedMap.mappings = parsedMap.mappings.slice(helpers.split("\n").length - 1);
        return {
          code: `import { ${names.join(", ")} } from ${JSON.stringify(helpersModule)};\n${own}`,
          map: parsedMap,
        };
      },
    },
  };
}

function lower(source: string, loader: "ts" | "tsx", sourcefile?: string) {
  return transform(source, {
    loader,
    sourcefile,
    sourcemap: "external",
    target: "es2022",
    jsx: "preserve",
    tsconfigRaw: { compilerOptions: { verbatimModuleSyntax: true } },
  });
}

/** The helpers are the statements at the top that declare a name with two underscores. */
function splitHelpers(code: string) {
  const end = code.search(/^(?!var __|[\s})])/m);
  const helpers = code.slice(0, end).trimEnd();
  const names = Array.from(helpers.matchAll(/^var (__\w+)/gm), ([, name]) => name as string);
  return { helpers, names, own: code.slice(end) };
}
