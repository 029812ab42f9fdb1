import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import { mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { valid } from "semver";
import { stringify } from "yaml";
import { manifestName, type Release, signRelease } from "#platform/desktop/updates/release.ts";

// Builds the desktop program in a new version, and offers it to those that are installed. The service of this checkout
// serves it.

const [version = "", notesFile] = process.argv.slice(2);
if (!valid(version)) {
  console.error("npm run desktop:release -- VERSION [NOTES.md]");
  process.exit(1);
}
const releaseNotes = notesFile ? readFileSync(notesFile, "utf8") : "";
const servicePort = process.env.SERVICE_PORT || "4680";
const serviceUrl = `http://127.0.0.1:${servicePort}`;
// The pages, the shell and all that they load read their version from it.
process.env.APP_VERSION = version;
process.env.API_URL ||= serviceUrl;
process.env.SYNC_SERVICE_URL ||= serviceUrl;
const { packageProgram } = await import("./package-program.ts");
const { updateKeys } = await import("./update-keys.ts");

const feed = join(process.env.SERVICE_DATA || ".data", "updates");
mkdirSync(feed, { recursive: true });
const program = mkdtempSync(join(tmpdir(), "release-"));
try {
  await packageProgram(program);
  const name = `tovane-${version}-${process.platform}-${process.arch}.tar.gz`;
  const archive = join(feed, name);
  execFileSync("tar", ["-czf", `${archive}.unfinished`, "-C", program, "."]);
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
  console.log(`Version ${version} is released: ${archive}`);
} finally {
  rmSync(program, { recursive: true, force: true });
}
