import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { attempt } from "#shared/attempt.ts";
import { readBuildSettings } from "./vite/build-settings.ts";

// A build leaves beside what it has made a hash of all that it has read, so that a start knows whether anything has changed.

const sourceFolders = ["frontend", "locales", "platform", "scripts", "shared"];
const fileOf = (folder: string) => join(folder, "made-from");

/** Whether what lies in this folder is one whole build of the checkout as it is now. */
export function isBuilt(folder: string, checkout = "."): boolean {
  const made = attempt(() => readFileSync(fileOf(folder), "utf8"));
  return made !== undefined && made === hashOf(checkout);
}

/** To call before a build reads anything. What it answers is for its end. */
export function beginBuild(folder: string, checkout = "."): () => void {
  forgetBuild(folder);
  const hash = hashOf(checkout);
  return () => {
    if (hash) writeFileSync(fileOf(folder), hash);
  };
}

/** For who builds a part alone. */
export function forgetBuild(folder: string) {
  rmSync(fileOf(folder), { force: true });
}

/** Undefined without git, or when a file can't be read. */
function hashOf(checkout: string): string | undefined {
  // A Mac without git would offer to install it.
  if (!existsSync(join(checkout, ".git"))) return undefined;
  const { ANALYTICS_SDK_MODULE, NODE_ENV } = process.env;
  const settings = [readBuildSettings(), ANALYTICS_SDK_MODULE, NODE_ENV];
  const place = [process.version, resolve(checkout)];
  return attempt(() => {
    const hash = createHash("sha256").update(JSON.stringify([settings, place]));
    const files = [
      // Beside the folders of sources may lie anything, such as a copy of the service's data.
      ...listFiles(checkout, "--cached", "--", ":(glob)*"),
      ...listFiles(checkout, "--cached", "--others", "--exclude-standard", "--", ...sourceFolders),
      // It tells which packages are installed.
      "node_modules/.package-lock.json",
    ];
    for (const file of files) {
      const content = readFileSync(join(checkout, file));
      hash.update(`${file}\0${content.length}\0`).update(content);
    }
    return hash.digest("hex");
  });
}

function listFiles(checkout: string, ...options: string[]): string[] {
  // Named outright, the repository may also belong to another user.
  const args = ["--git-dir=.git", "ls-files", "-z", ...options];
  const listed = execFileSync("git", args, { cwd: checkout, maxBuffer: 2 ** 28, stdio: "pipe" });
  return String(listed).split("\0").filter(Boolean);
}
