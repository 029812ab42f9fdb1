import { execFile } from "node:child_process";
import {
  cpSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";

/** Stands in the build for the service, whose port is another one in each test. */
const builtFor = "http://127.0.0.1:65535";
let built: Promise<string> | undefined;

const newFolder = () => mkdtempSync(join(tmpdir(), "packaged-"));

async function build(): Promise<string> {
  const folder = newFolder();
  const addresses = { API_URL: builtFor, SYNC_SERVICE_URL: builtFor };
  const env = { ...process.env, NODE_ENV: "production", ...addresses };
  const script = ["--import", "tsx", "scripts/build-packaged.ts", folder];
  await promisify(execFile)(process.execPath, script, { env });
  return folder;
}

/** Answers a folder with the packaged program for that service. All share one build, until `removeBuild`. */
export async function packagedFor(serviceUrl: string): Promise<string> {
  built ??= build();
  const [original, folder] = [await built, newFolder()];
  // The packages are as large as all the rest.
  const packages = join(original, "node_modules");
  cpSync(original, folder, { recursive: true, filter: (source) => source !== packages });
  symlinkSync(packages, join(folder, "node_modules"));
  for (const name of readdirSync(folder, { recursive: true, encoding: "utf8" })) {
    if (!/\.(js|html|json)$/.test(name)) continue;
    const file = join(folder, name);
    const text = readFileSync(file, "utf8");
    if (text.includes(builtFor)) writeFileSync(file, text.replaceAll(builtFor, serviceUrl));
  }
  return folder;
}

export async function removeBuild() {
  if (built) rmSync(await built, { recursive: true });
  built = undefined;
}
