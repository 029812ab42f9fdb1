import { execFileSync } from "node:child_process";
import { readdirSync, readFileSync } from "node:fs";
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
  return [...dependentsOf(changed)].filter((file) => /^(?!tests).*\.test\.tsx?$/.test(file));
}

/** These files, and all that load one of them. */
export function dependentsOf(files: readonly string[]): Set<string> {
  const importers = new Map<string, string[]>();
  for (const folder of folders) {
    for (const name of readdirSync(folder, { recursive: true })) {
      const file = `${folder}/${name}`;
      if (!/\.tsx?$/.test(file)) continue;
      for (const { target, isOfTypes } of importsOf(file, readFileSync(file, "utf8"))) {
        if (target && !isOfTypes) importers.set(target, [...(importers.get(target) ?? []), file]);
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
