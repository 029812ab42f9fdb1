import { transformAsync, types } from "@babel/core";
import type { Plugin } from "vite";

const styleTags = ["styled", "css", "keyframes", "createGlobalStyle"];

/** Takes comments, line ends and indentation out of the styles of components: each page would load and read them. */
export function shortStyles(): Plugin {
  return {
    name: "short-styles",
    apply: "build",
    enforce: "pre",
    transform: {
      filter: { id: /\.tsx?$/, code: /from "styled-components"/ },
      async handler(source, id) {
        const result = await transformAsync(source, {
          filename: id,
          babelrc: false,
          configFile: false,
          sourceMaps: true,
          parserOpts: { plugins: ["typescript", ...(id.endsWith("x") ? (["jsx"] as const) : [])] },
          plugins: [
            {
              visitor: {
                TaggedTemplateExpression({ node: { tag, quasi } }) {
                  if (!styleTags.includes(rootOf(tag))) return;
                  for (const { value } of quasi.quasis) value.raw = shorten(value.raw);
                },
              },
            },
          ],
        });
        return result?.code ? { code: result.code, map: result.map } : null;
      },
    },
  };
}

/** "styled" for `styled.div`, `styled(Button)` and ``styled.button.attrs({ … })``. */
function rootOf(tag: types.Node): string {
  if (types.isMemberExpression(tag)) return rootOf(tag.object);
  if (types.isCallExpression(tag)) return rootOf(tag.callee);
  if (types.isTSInstantiationExpression(tag)) return rootOf(tag.expression);
  return types.isIdentifier(tag) ? tag.name : "";
}

export function shorten(style: string): string {
  return style
    .replace(/\/\*[\s\S]*?\*\//g, "")
    .replace(/\s*\n\s*/g, "\n")
    .replace(/([;{},])\n/g, "$1")
    .replace(/\n/g, " ")
    .replace(/(^ ?|[;{}] ?)([a-z-]+): /g, "$1$2:")
    .replace(/ \{/g, "{")
    .replace(/;\}/g, "}");
}
