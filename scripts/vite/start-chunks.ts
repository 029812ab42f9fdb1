import { resolve, sep } from "node:path";
import type { Rolldown } from "vite";
import { laterModules, startModules } from "#frontend/main/document/start-files.ts";

const inFolder = (folder: string) => (id: string) => id.startsWith(resolve(folder) + sep);
const isShared = inFolder("shared");
const isPlatform = inFolder("platform");
const isSchema = (id: string) => id === resolve("shared/sync/schema.ts");
const isKit = inFolder("frontend/src/components");
const isCodeEditor = inFolder("frontend/src/components/code-editor");
const isOverlay = inFolder("frontend/src/overlay");
const isPackage = (id: string) => id.includes("node_modules");

/**
 * The files in which a start comes. Left alone, the bundler makes a file of each piece that some view on
 * demand needs as well: about a hundred, which compress badly and spell out what they hand each other.
 * A module goes to the first group that takes it, together with all that it imports.
 */
export function startChunks(): Rolldown.CodeSplittingGroup[] {
  const signedOut = neededBy(startModules.signedOut);
  const signedIn = neededBy(startModules.signedIn);
  const desktop = neededBy(startModules.desktop);
  const later = Object.entries(laterModules).map(([name, paths]) => ({
    name,
    needs: neededBy(paths),
  }));

  return [
    // Every start. The libraries outlast most releases in the browser's cache. The stores lie apart from
    // the views, since the desktop's runtime is made of them, and waits for no view.
    { name: "libraries", tags: ["$initial"], test: isPackage },
    { name: "stores", tags: ["$initial"], test: isShared },
    { name: "page", tags: ["$initial"] },

    // The classes of tabs of which the desktop's runtime is made too: they also lie apart from the views.
    group("session", (id, graph) => signedIn(id, graph) && desktop(id, graph)),
    group("basics", (id, graph) => signedOut(id, graph) && signedIn(id, graph)),
    group("sign-in", signedOut),
    // The sign-in form fetches it ahead.
    group("engine", (id, graph) => signedIn(id, graph) && (isPlatform(id) || isSchema(id))),
    // Panels are made of the kit too, and one that opens before the sign-in must not bring the panes.
    group("kit", (id, graph) => signedIn(id, graph) && (isKit(id) || isOverlay(id) || isIcon(id))),
    group("conversation", (id, graph) => signedIn(id, graph) && isShared(id)),
    group("workspace", signedIn),

    // What follows when the page is idle would be some seventy small files. The desktop's runtime waits for none
    // that the views are in.
    group(
      "later",
      (id, graph) => later.some(({ needs }) => needs(id, graph)) && desktop(id, graph),
    ),
    ...later.map(({ name, needs }) => group(name, needs)),

    // Icons and controls that several views on demand need: dozens of small files, each of which the start would name.
    {
      name: "controls",
      test: (id) => isIcon(id) || (isKit(id) && !isCodeEditor(id)),
      minShareCount: 2,
      maxModuleSize: 12_000,
    },
  ];
}

type Test = (id: string, graph: Rolldown.ChunkingContext) => boolean;

function group(name: string, takes: Test): Rolldown.CodeSplittingGroup {
  return { debugName: name, name: (id, graph) => (takes(id, graph) ? name : null) };
}

function isIcon(id: string): boolean {
  return id.includes("@phosphor-icons");
}

/**
 * Our modules and the icons that these import, however indirectly. Other libraries follow their
 * importers, since only the bundler knows what is used of them.
 */
function neededBy(paths: string[]): Test {
  let needed: Set<string> | undefined;
  return (id, graph) => {
    if (!needed) {
      needed = new Set(paths.map((path) => resolve(path)));
      for (const one of needed) {
        for (const imported of graph.getModuleInfo(one)?.importedIds ?? []) {
          if (!isPackage(imported) || isIcon(imported)) needed.add(imported);
        }
      }
    }
    return needed.has(id);
  };
}
