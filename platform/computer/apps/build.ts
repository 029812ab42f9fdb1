import { createHash } from "node:crypto";
import type { BuildFailure, BuildOptions } from "esbuild";

export interface BuiltFile {
  name: string;
  content: Uint8Array;
}

export interface BuildError {
  /** A line with file and place. */
  summary: string;
  /** All that the compiler says. */
  text: string;
}

/** The id is another one for another result. */
export type Build =
  { ok: true; id: string; files: BuiltFile[] } | { ok: false; id: string; error: BuildError };

const pictures = ["avif", "gif", "ico", "jpeg", "jpg", "png", "svg", "webp", "woff", "woff2"];

const common: BuildOptions = {
  bundle: true,
  write: false,
  format: "esm",
  logLevel: "silent",
  jsx: "automatic",
  loader: Object.fromEntries(pictures.map((ending) => [`.${ending}`, "file"])),
};

/** Builds the files of a page. They belong at the root of its host. */
export function buildPage(folder: string, path: string): Promise<Build> {
  return run(folder, {
    entryPoints: { main: entryIn(path) },
    outdir: folder,
    publicPath: "/",
    platform: "browser",
    sourcemap: "inline",
    define: { "process.env.NODE_ENV": '"development"' },
  });
}

/** Builds one file that Node.js runs, wherever it lies. */
export function buildProgram(folder: string, path: string): Promise<Build> {
  return run(folder, { entryPoints: { main: entryIn(path) }, outdir: folder, ...forNode });
}

/** As `buildProgram`, from a text that lies in the folder. */
export function buildScript(folder: string, contents: string): Promise<Build> {
  return run(folder, { stdin: { contents, resolveDir: folder }, outdir: folder, ...forNode });
}

const forNode: BuildOptions = {
  platform: "node",
  target: "node20",
  // For packages of the older kind.
  banner: {
    js: 'import { createRequire } from "node:module"; const require = createRequire(import.meta.url);',
  },
};

function entryIn(path: string): string {
  return `./${path.replace(/^[./]+|\/+$/g, "")}/main`;
}

async function run(folder: string, options: BuildOptions): Promise<Build> {
  // It runs a program of its own, which most computers never need.
  const { build, formatMessages } = await import("esbuild");
  try {
    const { outputFiles = [] } = await build({ ...common, ...options, absWorkingDir: folder });
    const files = outputFiles.map(({ path, contents }) => {
      return { name: path.slice(folder.length + 1), content: contents };
    });
    return { ok: true, id: hashOf(files.flatMap(({ name, content }) => [name, content])), files };
  } catch (error) {
    const { errors = [], message } = error as BuildFailure;
    const messages = await formatMessages(errors, { kind: "error", color: false });
    const text = messages.join("\n").trim() || message;
    const { location, text: reason = message } = errors[0] ?? {};
    const summary = location ? `${location.file}:${location.line}: ${reason}` : reason;
    return { ok: false, id: hashOf([text]), error: { summary, text } };
  }
}

function hashOf(contents: (string | Uint8Array)[]): string {
  const hash = createHash("sha256");
  for (const content of contents) hash.update(content).update("\0");
  return hash.digest("hex").slice(0, 16);
}
