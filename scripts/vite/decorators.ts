/*
 * Turns decorated class members into plain calls before Vite's own transforms see them. A module
 * is taken up only when one of its lines begins with @ and a letter. esbuild first removes its
 * types, then Babel visits its classes. One pass over the members of a class gathers the
 * decorators and groups the first values of the accessors, and the body is then rebuilt around
 * both.
 */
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
        // Babel gets no plugin for TypeScript here, so the types must be gone before it parses.
        // The map of this first step goes in as its input map, so that the final one leads back to
        // the source as written.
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
  // With esnext the decorators pass through untouched, and JSX is preserved for a later step.
  // verbatimModuleSyntax keeps imports that look unused once the types are gone.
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
 * Makes of `@observable accessor open = false` and `@observable accessor width = 0` in a class:
 *
 *     static { start = decorate(this, { open: observable, width: observable }); }
 *     #started = start(this);
 *     #fields = start(this, { open: false, width: 0 });
 */
function lowerClass(path: NodePath<types.Class>) {
  const start = path.scope.generateUidIdentifier("start");
  // Builds a private field whose initializer calls start, so the call runs for each new instance
  // at the place where the field stands among the others.
  const startFields = (name: string, ...values: types.Expression[]) =>
    types.classPrivateProperty(
      types.privateName(path.scope.generateUidIdentifier(name)),
      types.callExpression(start, [types.thisExpression(), ...values]),
    );

  const decorated: types.ObjectProperty[] = [];
  const members: types.ClassBody["body"] = [];
  /** The first values of the accessors that start together, since no other field stands between them. */
  let values: types.ObjectProperty[] = [];
  for (const member of path.node.body.body) {
    const [decorator, ...others] = ("decorators" in member && member.decorators) || [];
    if (!decorator) {
      // Fields start in the order they are written, so an accessor behind a plain field may not
      // join the group before it. A method runs nothing at construction and leaves the group open.
      if (!types.isClassMethod(member)) values = [];
      members.push(member);
      continue;
    }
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
    if (!types.isClassAccessorProperty(member)) {
      // The member stays where it is, and only its decorator moves into the call in the static
      // block.
      members.push(Object.assign(member, { decorators: null }));
      continue;
    }
    const value = member.value ?? types.identifier("undefined");
    // A value that mentions this may read an accessor before it, which must have started by then.
    // So a = 1, b = this.a + 1, c = 3 become two groups: a alone, then b with c.
    if (values.length === 0 || mayReadFields(value)) {
      values = [];
      // The new field holds this very array, so values pushed later in the loop still land in it.
      // A group must therefore end with a fresh array, never by emptying the old one.
      members.push(startFields("fields", types.objectExpression(values)));
    }
    values.push(types.objectProperty(types.identifier(name), value));
  }
  if (decorated.length === 0) return;

  path.scope.push({ id: start });
  const call = types.callExpression(importedDecorate(path), [
    types.thisExpression(),
    types.objectExpression(decorated),
  ]);
  const assignment = types.assignmentExpression("=", start, call);
  // Static parts run in order, so the block comes first: start is then set even for a static field
  // that creates an instance.
  path.node.body.body = [
    types.staticBlock([types.expressionStatement(assignment)]),
    startFields("started"),
    ...members,
  ];
}

function mayReadFields(value: types.Expression): boolean {
  let isFound = false;
  // This also counts a this inside a nested function, which at worst opens one more group.
  types.traverseFast(value, (node) => {
    isFound ||= types.isThisExpression(node);
  });
  return isFound;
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
  // A copy for each use, since a node of the tree should not stand in two places.
  return types.cloneNode(local);
}
