import type { Plugin } from "vite";

/** Each icon comes drawn in six weights. The design uses "regular", "bold" and "fill". */
const unusedWeights = "thin|light|duotone";

const iconDrawings = /@phosphor-icons\/react\/dist\/defs\//;
const unusedDrawing = new RegExp(`^  \\[\\n    "(?:${unusedWeights})",[^]*?^  \\],?\\n`, "gm");
const askedWeight = new RegExp(`\\bweight\\b[=:][^\\n,>]*"(${unusedWeights})"`);

/** Leaves the unused weights out of every icon, which halves it. A view that names one fails the build. */
export function iconWeights(): Plugin {
  return {
    name: "icon-weights",
    enforce: "pre",
    transform: {
      filter: { id: [iconDrawings, /\.tsx?$/] },
      handler(code, id) {
        if (iconDrawings.test(id))
          return { code: code.replace(unusedDrawing, ""), map: { mappings: "" } };
        const weight = askedWeight.exec(code)?.[1];
        if (weight) this.error(`icon-weights.ts leaves the weight "${weight}" out of the icons.`);
        return null;
      },
    },
  };
}
