import { execFileSync } from "node:child_process";
import { readdirSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { importsOf } from "./import-table.ts";

const folders = ["frontend", "platform", "scripts", "shared", "tests"];

/** What differs from the last commit of the main branch that this one has. */
export function changedFiles(): string[] {
  const git = (...args: string[]) => execFileSync("git", args, { encoding: "utf8" }).trim();
  const base = git("merge-base", "HEAD", "main");
  const listed = [
    git("diff", "--name-only", base),
    git("ls-files", "--others", "--exclude-standard"),
  ];
  return listed.join("\n").split("\n").filter(Boolean);
}

/** The unit tests that load one of these files; null when a change concerns all, as one of the packages does. */
export function testsOf(changed: readonly string[]): string[] | null {
  if (
    changed.some((path) => /^(package(-lock)?\.json|vitest\.config\.ts|scripts\/vite\/)/.test(path))
  ) {
    return null;
  }
  return [...dependentsOf(changed, { alsoByBuilding: true })].filter((file) =>
    /^(?!tests).*\.test\.tsx?$/.test(file),
  );
}

/** These files, and all that load one of them, or build a program of it. */
export function dependentsOf(
  files: readonly string[],
  { alsoByBuilding = false } = {},
): Set<string> {
  const importers = new Map<string, string[]>();
  for (const folder of folders) {
    for (const name of readdirSync(folder, { recursive: true })) {
      const file = `${folder}/${name}`;
      if (!/\.tsx?$/.test(file)) continue;
      const source = readFileSync(file, "utf8");
      const loaded = importsOf(file, source).flatMap(({ target, isOfTypes }) =>
        isOfTypes || !target ? [] : [target],
      );
      // Programs are built from such a path.
      const built = alsoByBuilding ? source.matchAll(/\bdirname\}\/([^`"]+\.ts)\b/g) : [];
      for (const [, path = ""] of built) loaded.push(join(dirname(file), path));
      for (const target of loaded) {
        importers.set(target, [...(importers.get(target) ?? []), file]);
      }
    }
  }
  // What is added while this goes on is visited too.
  const dependents = new Set(files);
  for (const file of dependents) {
    for (const importer of importers.get(file) ?? []) dependents.add(importer);
  }
  return dependents;
}
