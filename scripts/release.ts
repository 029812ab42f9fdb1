import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { valid } from "semver";
import { publishRelease } from "./publish-release.ts";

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

const program = mkdtempSync(join(tmpdir(), "release-"));
try {
  await packageProgram(program);
  const dataFolder = process.env.SERVICE_DATA || ".data";
  const archive = publishRelease(program, { version, releaseNotes, dataFolder });
  console.log(`Version ${version} is released: ${archive}`);
} finally {
  rmSync(program, { recursive: true, force: true });
}
