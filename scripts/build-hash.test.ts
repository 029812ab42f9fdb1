/*
 * Checks beginBuild and isBuilt on a small git checkout, made anew in a temporary folder for each
 * test. The first test builds, makes one change and asks whether the build still holds; the second
 * covers a build without its end and a source changed while it ran.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { beginBuild, isBuilt } from "./build-hash.ts";

/**
 * Has a space, quotes and an umlaut: without -z, git ls-files would print such a name quoted and
 * escaped, and no file would be found under it.
 */
const source = 'shared/ein "Öl".ts';
let checkout: string;
let built: string;

function write(path: string, text: string) {
  const file = join(checkout, path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
}

beforeEach(() => {
  checkout = mkdtempSync(join(tmpdir(), "checkout-"));
  built = join(checkout, "dist");
  write("dist/service.js", "");
  write("node_modules/.package-lock.json", "{}");
  write(".gitignore", "dist\nnode_modules\n.env\n");
  write('shared/söt "name".ts', "");
  write("docs/map.md", "");
  // ls-files reads the index, so adding is enough and no commit is needed.
  execFileSync("git", ["init", "-q"], { cwd: checkout });
  execFileSync("git", ["add", "."], { cwd: checkout });
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(checkout, { recursive: true });
});

test("a build holds until something changes that it has read", () => {
  const changes: [string, boolean, () => void][] = [
    ["nothing", true, () => {}],
    ["a copy of the data", true, () => write(".data-2/shared/file.ts", "")],
    ["the settings of the service", true, () => write(".env", "MODEL=small")],
    ["a document", true, () => write("docs/map.md", "# Map")],
    ["a source", false, () => write(source, "1;")],
    ["a new source", false, () => write("frontend/src/page.ts", "")],
    ["a tracked file beside the sources", false, () => write(".gitignore", "dist\nnode_modules")],
    ["the packages", false, () => write("node_modules/.package-lock.json", "{ }")],
    ["a setting", false, () => vi.stubEnv("WEB_SEARCH_ORIGIN", "https://search.example")],
    ["a source that can't be read", false, () => rmSync(join(checkout, source))],
    ["the repository", false, () => rmSync(join(checkout, ".git"), { recursive: true })],
  ];
  for (const [name, holds, change] of changes) {
    // The changes add up, so each case starts with a fresh build. The loss of .git comes last, as
    // no later build could hold without it.
    beginBuild(built, checkout)();
    change();
    expect(isBuilt(built, checkout), name).toBe(holds);
  }
});

test("a build that is not whole, or older than a change beside it, doesn't hold", () => {
  beginBuild(built, checkout)();
  const end = beginBuild(built, checkout);
  expect(isBuilt(built, checkout)).toBe(false);
  write(source, "1;");
  // Writes the hash taken at the start, which no longer fits the changed source.
  end();
  expect(isBuilt(built, checkout)).toBe(false);
});
