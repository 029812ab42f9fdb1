import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import { mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { stringify } from "yaml";
import { manifestName, type Release, signRelease } from "#platform/desktop/updates/release.ts";
import { updateKeys } from "./update-keys.ts";

interface Offer {
  version: string;
  releaseNotes?: string;
  /** Of the service that serves it. */
  dataFolder: string;
}

/** Offers a packaged program to those that are installed. Answers the path of its archive. */
export function publishRelease(
  program: string,
  { version, releaseNotes = "", dataFolder }: Offer,
): string {
  const feed = join(dataFolder, "updates");
  mkdirSync(feed, { recursive: true });
  const name = `tovane-${version}-${process.platform}-${process.arch}.tar.gz`;
  const archive = join(feed, name);
  // An entry for the folder itself would give its mode to the one in which somebody unpacks the archive.
  const entries = readdirSync(program).map((entry) => `./${entry}`);
  execFileSync("tar", ["-czf", `${archive}.unfinished`, "-C", program, ...entries]);
  renameSync(`${archive}.unfinished`, archive);
  const content = readFileSync(archive);
  const sha512 = createHash("sha512").update(content).digest("hex");
  const release: Release = {
    version,
    releaseNotes,
    releaseDate: new Date().toISOString(),
    url: name,
    size: content.byteLength,
    sha512,
    signature: signRelease({ version, sha512 }, updateKeys().privateKey),
  };
  const manifest = join(feed, manifestName("latest"));
  writeFileSync(`${manifest}.unfinished`, stringify(release));
  renameSync(`${manifest}.unfinished`, manifest);
  return archive;
}
