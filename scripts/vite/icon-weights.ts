import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { Plugin } from "vite";

const views = "frontend/src";

/** Each icon comes drawn in six weights. The design uses these. */
const designWeights = ["regular", "bold", "fill"];

const iconDrawings = /@phosphor-icons\/react\/dist\/defs\/(\w+)\./;
const drawing = /^ {2}\[\n {4}"(\w+)",[\s\S]*?^ {2}\],?\n/gm;
const iconImport = /import \{ (\w+)(?: as (\w+))? \} from "@phosphor-icons\/react\/(\w+)"/g;

/**
 * Leaves out of every icon the weights in which no view draws it: all of them would be a tenth of what a
 * start downloads. While developing, the icons are whole.
 */
export function iconWeights(): Plugin {
  let drawn: Map<string, Set<string>>;
  return {
    name: "icon-weights",
    apply: "build",
    enforce: "pre",
    buildStart() {
      drawn = new Map();
      for (const file of readdirSync(views, { recursive: true, encoding: "utf8" })) {
        if (!file.endsWith(".tsx") && !file.endsWith(".ts")) continue;
        for (const [icon, weight] of drawnIcons(readFileSync(join(views, file), "utf8"))) {
          drawn.set(icon, (drawn.get(icon) ?? new Set()).add(weight));
        }
      }
    },
    transform: {
      filter: { id: iconDrawings },
      handler(code, id) {
        const weights = drawn.get(iconDrawings.exec(id)?.[1] ?? "") ?? new Set(designWeights);
        return {
          code: code
            .replace(drawing, (text, weight) => (weights.has(weight) ? text : ""))
            // Of 256 units, a tenth is less than any screen shows.
            .replace(/(\.\d)\d+/g, "$1"),
          map: { mappings: "" },
        };
      },
    },
  };
}

/** Each icon that a module imports, with each weight that it may get there. */
export function* drawnIcons(source: string): Generator<[icon: string, weight: string]> {
  for (const [line, exported, renamed = exported, icon = ""] of source.matchAll(iconImport)) {
    const uses = source.replace(line, "").matchAll(new RegExp(`<?\\b${renamed}\\b[^>]*`, "g"));
    for (const [use] of uses) for (const weight of weightsOf(use)) yield [icon, weight];
  }
}

/** Only an element shows its weight. What else names an icon hands it on to be drawn in any. */
function weightsOf(use: string): string[] {
  const isWholeElement = use.startsWith("<") && use.endsWith("/") && !use.includes("{...");
  if (!isWholeElement) return designWeights;
  if (!use.includes("weight=")) return ["regular"];
  const named = /weight=(?:"(\w+)"|\{[^{}?]+ \? "(\w+)" : "(\w+)"\})/.exec(use)?.slice(1);
  return named?.filter(Boolean) ?? designWeights;
}
