import { basename, parse, resolve } from "node:path";
import type { Plugin, Rolldown } from "vite";
import {
  laterModules,
  type StartFiles,
  startModules,
} from "#frontend/main/document/start-files.ts";

const listTag = '<script type="application/json" id="start-files">';

/** Tells a built document the names of the files that its start will ask for. */
export function startFiles(): Plugin {
  return {
    name: "start-files",
    apply: "build",
    transformIndexHtml: {
      order: "post",
      handler(html, { bundle, chunk }) {
        if (!bundle || !chunk || !html.includes(listTag)) return html;
        return html.replace(listTag, () => listTag + JSON.stringify(listFiles(bundle, chunk)));
      },
    },
  };
}

const askedForByStores = [...startModules.signedIn, ...startModules.desktop]
  .filter((path) => !path.startsWith("frontend/"))
  .map((path) => basename(path, ".ts"));

/** In these every start comes, whoever signs in. */
const firstFiles = ["rolldown-runtime", "libraries", "stores", "page"];

/** Who is signed in has these too before a view opens on demand: the last come as soon as the page is idle. */
const signedInFiles = [
  ...["basics", "session", "engine", "kit", "conversation", "workspace"],
  ...["later", ...Object.keys(laterModules)],
];
const startViews = [
  ...startModules.signedIn,
  ...startModules.signedOut,
  ...startModules.desktopViews,
].map((path) => parse(path).name);

/**
 * The files that an `import()` asks for beside its own. It looks each of them up among the document's links,
 * so the stores, which start before anything is drawn, leave that to the document. After the sign-in form
 * theirs come a round trip later, while the database opens.
 */
export function filesToPreload(file: string, imported: string[]): string[] {
  if (askedForByStores.includes(nameOf(file))) return [];
  const isStart = startViews.includes(nameOf(file));
  const there = isStart ? firstFiles : [...firstFiles, ...signedInFiles];
  return imported.filter((one) => one !== file && !there.includes(nameOf(one)));
}

function nameOf(file: string): string {
  return basename(file).replace(/-[\w-]{8}\.js$/, "");
}

function listFiles(bundle: Rolldown.OutputBundle, entry: Rolldown.OutputChunk): StartFiles {
  const chunks = Object.values(bundle).filter((file) => file.type === "chunk");
  const named = withImports(bundle, [entry.fileName]);

  const fileOf = (path: string) => {
    // A module that shares its file with others is imported through a small one of its own.
    const chunk =
      chunks.find(({ facadeModuleId }) => facadeModuleId === resolve(path)) ??
      chunks.find(({ moduleIds }) => moduleIds.includes(resolve(path)));
    if (!chunk) throw new Error(`start-files.ts names ${path}, which the page does not load.`);
    return chunk.fileName;
  };
  const addressesOf = (paths: string[]) =>
    [...withImports(bundle, paths.map(fileOf))].filter((file) => !named.has(file)).map(address);

  const worker = Object.keys(bundle).find((file) => /\/host-worker-.*\.js$/.test(file));
  if (!worker) throw new Error("The build has no worker of the database.");

  const catalogs = chunks.flatMap(({ facadeModuleId, fileName }) => {
    const code = facadeModuleId?.match(/\/locales\/(.+)\.po$/)?.[1];
    return code ? [[code, address(fileName)]] : [];
  });
  return {
    signedIn: addressesOf(startModules.signedIn),
    signedOut: addressesOf(startModules.signedOut),
    desktop: addressesOf([...startModules.desktop, ...startModules.desktopViews]),
    databaseWorker: address(worker),
    catalogs: Object.fromEntries(catalogs),
  };
}

function withImports(bundle: Rolldown.OutputBundle, files: string[]): Set<string> {
  const found = new Set(files);
  for (const file of found) {
    for (const imported of (bundle[file] as Rolldown.OutputChunk).imports) found.add(imported);
  }
  return found;
}

function address(fileName: string): string {
  return `/${fileName}`;
}
