/*
 * Lists the project's files, reads the sources among them and gathers faults of several kinds: in
 * imports, in files, exports and packages that nothing uses, and in the paths that documents name.
 * Each fault is printed on a line, and a single one makes the command fail.
 */
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { pathFaults } from "./document-paths.ts";
import { importFaults } from "./import-table.ts";
import { unreadExports, unreadFiles, unreadPackages } from "./unread-files.ts";

/** What maps the code. The others also name routes, and what lies in the folders of users. */
const isMap = (path: string) =>
  /^(docs\/|(frontend|shared)\/.*\bREADME\b|\w+)[\w-]*\.md$/.test(path);

const folders = ["docs", "frontend", "locales", "platform", "scripts", "shared", "tests"];
const inFolders = folders.flatMap((folder) =>
  readdirSync(folder, { recursive: true }).map((path) => `${folder}/${path}`),
);
/**
 * The root is listed without its depths, so nothing inside node_modules is read. Folders are in
 * the list too, since documents may name them.
 */
const paths = [...readdirSync("."), ...inFolders];

const texts = new Map(
  paths
    .filter((path) => /\.tsx?$|\.html$|^package\.json$/.test(path))
    .map((path) => [path, readFileSync(path, "utf8")]),
);

const faults = [
  ...[...texts]
    .filter(([path]) => /^(frontend|shared|platform)\/.*\.tsx?$/.test(path))
    .flatMap(([path, text]) => importFaults(path, text, existsSync)),
  ...unreadFiles(texts).map((path) => `${path}: nothing uses this file`),
  ...unreadExports(texts),
  ...unreadPackages(texts).map((name) => `package.json: nothing uses ${name}`),
  ...paths.filter(isMap).flatMap((path) => pathFaults(path, readFileSync(path, "utf8"), paths)),
];

for (const fault of faults) console.error(fault);
// Set instead of calling `process.exit`, which could cut off output still being written.
process.exitCode = faults.length ? 1 : 0;
