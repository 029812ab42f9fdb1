import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";

/** Beside the program that was installed first. */
export const versions = "versions";

/** What is started, and the script that it runs of the newest version. */
export const launchers = {
  "shell/main.js": "shell/program.js",
  "computer.js": "computer-program.js",
};

export interface Choice {
  /** The name of its folder. */
  folder: string;
  /** The version that was installed first. Another one there is newer than all that was loaded for this one. */
  base: string;
}

export const choiceFile = (root: string) => join(root, versions, "chosen.json");

/** The version of the program which was installed first. `running` is the folder of the one that has this version. */
export function baseVersionOf(root: string, running: string, version: string): string {
  if (running === root) return version;
  return JSON.parse(readFileSync(choiceFile(root), "utf8")).base;
}

/** The folder in which a program runs: that of the newest version, or the one that was installed first. */
export function chosenProgram(root: string, baseVersion: string): string {
  try {
    const { folder, base }: Choice = JSON.parse(readFileSync(choiceFile(root), "utf8"));
    const program = join(root, versions, folder);
    return base === baseVersion && existsSync(program) ? program : root;
  } catch {
    return root;
  }
}
