import { readFileSync } from "node:fs";
import { dirname, join } from "node:path/posix";

interface Rule {
  /** The rule of a file is the first whose path the file's begins with. */
  from: string;
  /** The paths that it may import; `*` is the importing file's own folder. */
  may: string[];
  /** The paths of which it may import types alone. */
  mayTypesOf?: string[];
  /** Packages that it may not import. */
  never?: RegExp;
  /** Tests, and what they share, go by the next rule. */
  sparesTests?: boolean;
}

/** What every feature of a page may import: the stores, the kit and its own folder. */
const featureMay = ["shared/", "frontend/src/(components/|overlay/|runtime.ts)", "frontend/src/*/"];

/** A feature that is made of other features names them. None of these names one above it. */
const madeOf: Record<string, string[]> = {
  tabs: ["thread/", "composer/", "drive/", "files/pending-file-lightbox.tsx"],
  thread: ["transcript/index.ts", "composer/", "files/file-content-lightbox.tsx"],
  composer: ["editor/"],
  files: ["editor/", "drive/"],
  overlay: ["editor/", "transcript/index.ts"],
  ambient: ["transcript/index.ts"],
};

const neverInShared = /^(node:|react|styled-components)/;
const outsideRuntime = "(shared/(?!runtime/)|locales/)";

const room = (path: string, others: string[]): Rule => ({
  from: `shared/runtime/${path}`,
  may: [outsideRuntime, "shared/runtime/ground/", ...others],
  mayTypesOf: ["shared/runtime/[a-z-]+.ts"],
  never: neverInShared,
  sparesTests: true,
});

/** The rooms of the stores. What holds for one file of a room stands before it. */
const rooms: Rule[] = [
  room("ground/", []),
  // Before a log-out the messages that wait to be sent are counted.
  room("session/waiting-work.ts", ["shared/runtime/conversation/thread/send/outbox.ts"]),
  room("session/", ["shared/runtime/session/"]),
  room("platforms/", ["shared/runtime/"]),
  room("[a-z-]+/", ["shared/runtime/(?!platforms/)"]),
];

const rules: Rule[] = [
  // The start-up file of a process chooses its implementations.
  { from: "frontend/src/runtime.ts", may: [""] },
  { from: "frontend/shell/(main|testing).ts", may: [""] },
  // What the shell shares with the other programs of a device lies in files.
  { from: "shared/(device|local-auth)/", may: ["shared/"], never: /^(react|styled-components)/ },
  ...rooms,
  { from: "shared/", may: ["shared/", "locales/"], never: neverInShared },
  // A page puts features together; a feature knows the kit and the stores.
  { from: "frontend/src/(main|gallery)/", may: ["shared/", "frontend/src/"], never: /^node:/ },
  ...Object.entries(madeOf).map(([feature, others]) => ({
    from: `frontend/src/${feature}/`,
    may: [...featureMay, ...others.map((other) => `frontend/src/${other}`)],
    never: /^node:/,
  })),
  { from: "frontend/src/", may: featureMay, never: /^node:/ },
  { from: "frontend/shell/", may: ["shared/", "frontend/shell/", "platform/[^/]+/contract.ts"] },
  // It stands on the host, whichever that is.
  {
    from: "platform/browser-engine/",
    may: [
      "shared/((types|url|device)/|sync/find-occurrences.ts)",
      "platform/browser-engine/",
      "platform/(desktop|extension-runtime)/contract.ts",
    ],
    sparesTests: true,
  },
  {
    from: "platform/extension-runtime/",
    may: [
      "shared/(types|url|device)/",
      "platform/extension-runtime/",
      "platform/desktop/contract.ts",
    ],
    sparesTests: true,
  },
  {
    from: "platform/*/",
    may: [
      "shared/((types|sync|url|device|file-host-bridge|schedules|terminal)/|attempt.ts)",
      "platform/*/",
    ],
  },
];

/** Tests may start the stand-ins that they need, whatever they test. */
const testsMay = ["platform/", "tests/"];

const aliases: Record<string, string> = JSON.parse(readFileSync("package.json", "utf8")).imports;

const importPattern =
  /\b(?:from|import)\s*\(?\s*["']([^"'\n]+)["']|\bnew URL\(\s*["'](\.[^"'\n]+)["']/g;

/** What a file imports against the table in docs/architecture.md, a line each. */
export function importFaults(
  file: string,
  source: string,
  exists: (path: string) => boolean,
): string[] {
  const isTest = /\.test\.tsx?$/.test(file);
  const helpsTests = isTest || file.endsWith("/testing.ts");
  const rule = rules.find(
    ({ from, sparesTests }) => !(sparesTests && helpsTests) && matches(from, file, file),
  );
  if (!rule) return [];
  const may = helpsTests ? [...rule.may, ...testsMay] : rule.may;

  return importsOf(file, source)
    .map(({ specifier, target, isOfTypes, index }) => {
      const fault = (text: string) =>
        `${file}:${source.slice(0, index).split("\n").length}: ${text}`;

      if (!target) {
        return !isTest && rule.never?.test(specifier) ? fault(`may not import ${specifier}`) : null;
      }
      const mayHere = isOfTypes ? [...may, ...(rule.mayTypesOf ?? [])] : may;
      if (!mayHere.some((pattern) => matches(pattern, file, target))) {
        return fault(`may not import ${target}`);
      }
      return exists(target) ? null : fault(`${specifier} is not the full name of a file`);
    })
    .filter((fault) => fault !== null);
}

interface Import {
  specifier: string;
  /** The path in this project, relative to its root; null for a package. */
  target: string | null;
  isOfTypes: boolean;
  /** Where in the source it stands. */
  index: number;
}

export function importsOf(file: string, source: string): Import[] {
  return Array.from(source.matchAll(importPattern), (match) => {
    const specifier = (match[1] ?? match[2]) as string;
    const isOfTypes = source.startsWith("import type", source.lastIndexOf("import", match.index));
    const target = /^[.#]/.test(specifier) ? resolveImport(file, specifier) : null;
    return { specifier, target, isOfTypes, index: match.index };
  });
}

function resolveImport(file: string, specifier: string): string {
  if (specifier.startsWith(".")) return join(dirname(file), specifier);
  const alias = Object.keys(aliases).find((name) => specifier.startsWith(name.slice(0, -1)));
  return alias
    ? join((aliases[alias] as string).replace("*", specifier.slice(alias.length - 1)))
    : specifier;
}

function matches(pattern: string, file: string, path: string): boolean {
  const ownFolder = file.split("/")[pattern.split("/").indexOf("*")];
  return new RegExp(`^${pattern.replace("*", ownFolder as string)}`).test(path);
}
