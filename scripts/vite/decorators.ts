import { type PluginObj, transformAsync, types } from "@babel/core";
import { transform } from "esbuild";
import type { Plugin } from "vite";

/**
 * Lowers standard decorators, which Vite leaves as they are. Babel does it, since it keeps the fields of a
 * class native; esbuild would turn each into a call or a `WeakMap`, which is larger and slower.
 */
export function decorators(): Plugin {
  return {
    name: "decorators",
    enforce: "pre",
    transform: {
      filter: { id: /\.tsx?$/, code: /^\s*@[a-z]/im },
      async handler(source, id) {
        const { code, map } = await withoutTypes(source, id);
        const result = await transformAsync(code, {
          filename: id,
          babelrc: false,
          configFile: false,
          sourceMaps: true,
          inputSourceMap: JSON.parse(map),
          parserOpts: { plugins: ["jsx"] },
          plugins: [["@babel/plugin-proposal-decorators", { version: "2023-11" }], importHelpers],
        });
        return result?.code ? { code: result.code, map: result.map } : null;
      },
    },
  };
}

function withoutTypes(source: string, sourcefile: string) {
  return transform(source, {
    loader: sourcefile.endsWith("x") ? "tsx" : "ts",
    sourcefile,
    sourcemap: "external",
    target: "esnext",
    jsx: "preserve",
    tsconfigRaw: { compilerOptions: { verbatimModuleSyntax: true } },
  });
}

/** Babel would repeat its helpers in every file. */
function importHelpers(): PluginObj {
  return {
    visitor: {},
    pre(file) {
      const importHelper = (name: string) => {
        const local = file.scope.generateUidIdentifier(name);
        const from = types.stringLiteral(`@babel/runtime/helpers/${name}`);
        const declaration = types.importDeclaration([types.importDefaultSpecifier(local)], from);
        file.path.unshiftContainer("body", declaration);
        return types.cloneNode(local);
      };
      // Babel's types leave out that a file keeps settings.
      (file as unknown as Map<string, unknown>).set("helperGenerator", importHelper);
    },
  };
}
