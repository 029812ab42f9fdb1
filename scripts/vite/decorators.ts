import { type NodePath, type PluginObj, transformAsync, types } from "@babel/core";
import { transform } from "esbuild";
import type { Plugin } from "vite";

/**
 * Lowers the decorators of the stores, which Vite leaves as they are. The usual lowerings serve every decorator
 * there may be, in more code and more time at each start; `shared/decorate.ts` does what ours need.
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
          parserOpts: { plugins: ["jsx", "decorators", "decoratorAutoAccessors"] },
          plugins: [{ visitor: { Class: lowerClass } } satisfies PluginObj],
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

/**
 * Makes of `@observable accessor open = false` in a class:
 *
 *     static { start = decorate(this, { open: observable }); }
 *     #started = start(this);
 *     #open = start(this, "open", false);
 */
function lowerClass(path: NodePath<types.Class>) {
  const start = path.scope.generateUidIdentifier("start");
  const startField = (name: string, ...values: types.Expression[]) =>
    types.classPrivateProperty(
      types.privateName(path.scope.generateUidIdentifier(name)),
      types.callExpression(start, [types.thisExpression(), ...values]),
    );

  const decorated: types.ObjectProperty[] = [];
  const members = path.node.body.body.map((member) => {
    const [decorator, ...others] = ("decorators" in member && member.decorators) || [];
    if (!decorator) return member;
    if (
      others.length > 0 ||
      !("key" in member) ||
      !types.isIdentifier(member.key) ||
      member.static
    ) {
      throw path.buildCodeFrameError(
        "Only one decorator on a member with a plain name is lowered.",
      );
    }
    const { name } = member.key;
    decorated.push(types.objectProperty(types.identifier(name), decorator.expression));
    if (!types.isClassAccessorProperty(member)) return Object.assign(member, { decorators: null });
    return startField(name, types.stringLiteral(name), ...(member.value ? [member.value] : []));
  });
  if (decorated.length === 0) return;

  path.scope.push({ id: start });
  const call = types.callExpression(importedDecorate(path), [
    types.thisExpression(),
    types.objectExpression(decorated),
  ]);
  const assignment = types.assignmentExpression("=", start, call);
  path.node.body.body = [
    types.staticBlock([types.expressionStatement(assignment)]),
    startField("started"),
    ...members,
  ];
}

/** Imported once in each file. */
function importedDecorate(path: NodePath<types.Class>): types.Identifier {
  const program = path.scope.getProgramParent().path as NodePath<types.Program>;
  let local: types.Identifier | undefined = program.getData("decorate");
  if (!local) {
    local = path.scope.generateUidIdentifier("decorate");
    program.setData("decorate", local);
    const specifier = types.importSpecifier(local, types.identifier("decorate"));
    const from = types.stringLiteral("#shared/decorate.ts");
    program.node.body.unshift(types.importDeclaration([specifier], from));
  }
  return types.cloneNode(local);
}
