import { createHash, randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { mkdir, rename, rm, rmdir, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { fetchWeb } from "#shared/device/fetch-web.ts";
import { flushFolder } from "#shared/device/flushed-files.ts";
import { parseRecord } from "#shared/json.ts";
import type { ChromeWebStoreBundle } from "#shared/types/extensions.ts";
import { AppData } from "../start/app-data.ts";
import { extensionIdFromPublicKey, isSignatureValid, readCrxPackage } from "./crx-package.ts";
import { isExtensionVersion, manifestFile, readBundle, versionOf } from "./stored-bundle.ts";
import { readArchiveFile, unpackArchive } from "./unpack-archive.ts";

const maxPackageBytes = 256 * 2 ** 20;

/** Without a byte for so long the line counts as broken. */
const patienceMs = 30_000;

export interface WantedPackage {
  extensionId: string;
  url: string;
  /** It may be a later one. */
  expectedVersion: string | null;
  /** The program's folder. */
  userData: string;
}

/** Takes what the store has, if that is the extension and whole. It keeps a processor busy for long. */
export async function fetchBundle(wanted: WantedPackage): Promise<ChromeWebStoreBundle> {
  const { extensionId, url, expectedVersion, userData } = wanted;
  const file = await fetchCrx(new URL(url));
  const bundleHash = createHash("sha256").update(file).digest("hex");
  const { archive, signer } = readCrxPackage(file);
  const manifest = parseManifest(archive);
  const isAskedFor =
    signer !== null &&
    extensionIdFromPublicKey(signer.publicKey) === extensionId &&
    isSignatureValid(signer);
  if (!isAskedFor) throw new Error(`Downloaded CRX identity mismatch for ${extensionId}`);
  // Its id is made of the key, so another one would give it the place of another extension.
  manifest.key = signer.publicKey.toString("base64");

  const version = versionOf(manifest);
  if (!version) throw new Error("Extension manifest is missing version");
  if (!isExtensionVersion(version)) throw new Error(`Invalid extension version: ${version}`);
  if (expectedVersion && version !== expectedVersion) {
    const difference = compareExtensionVersions(version, expectedVersion);
    if (difference === null || difference < 0) {
      throw new Error(`Downloaded extension version changed from ${expectedVersion} to ${version}`);
    }
  }
  const appData = new AppData(() => userData, {});
  const place = { extensionId, version, hash: bundleHash };
  const stored = readBundle(appData, place);
  if (stored) return stored;
  await writeBundle(appData.global.extensionBundleDir(place), archive, manifest);
  return readBundle(appData, place) as ChromeWebStoreBundle;
}

async function fetchCrx(url: URL): Promise<Buffer> {
  const line = new AbortController();
  const hangUp = () => line.abort(new Error("The extension store has stopped answering"));
  const patience = setTimeout(hangUp, patienceMs);
  try {
    const answer = await fetchWeb(url, { signal: line.signal }).catch((error) => {
      const { message, code } = error.cause ?? error;
      // Where each of several addresses fails, the error of all has no text.
      throw new Error(`The extension store can't be reached: ${message || code}`);
    });
    if (!answer.ok) {
      throw new Error(`CRX download failed: ${answer.status} ${answer.statusText}`);
    }
    if (answer.status === 204) {
      throw new Error("The extension store has no version of this extension for this browser.");
    }
    const chunks: Uint8Array[] = [];
    let size = 0;
    for await (const chunk of answer.body ?? []) {
      patience.refresh();
      size += chunk.length;
      if (size > maxPackageBytes) throw new Error("The extension is too large.");
      chunks.push(chunk);
    }
    return Buffer.concat(chunks);
  } catch (error) {
    // What broke the line says more than that it broke.
    throw line.signal.aborted ? line.signal.reason : error;
  } finally {
    clearTimeout(patience);
    line.abort();
  }
}

function parseManifest(archive: Uint8Array): Record<string, unknown> {
  const file = readArchiveFile(archive, manifestFile);
  if (!file) throw new Error("Extension has no manifest.json");
  const manifest = parseRecord(new TextDecoder().decode(file));
  if (!manifest) throw new Error("Invalid manifest.json in extension");
  return manifest;
}

/** Beside its place first: whoever finds a manifest there takes the extension for whole. */
async function writeBundle(folder: string, archive: Uint8Array, manifest: object) {
  const unfinished = `${folder}.tmp-${randomUUID()}`;
  try {
    await mkdir(unfinished);
    await unpackArchive(archive, unfinished);
    await writeFile(join(unfinished, manifestFile), JSON.stringify(manifest, null, 2));
    await flushFolder(unfinished);
    await rm(folder, { recursive: true, force: true });
    await rename(unfinished, folder).catch((error) => {
      // Another call has unpacked the same package meanwhile.
      if (!existsSync(join(folder, manifestFile))) throw error;
    });
  } finally {
    await rm(unfinished, { recursive: true, force: true });
    // Only empty folders go so: those of a package that could not be unpacked.
    for (const path of [folder, dirname(folder)]) await rmdir(path).catch(() => {});
  }
}

/** Null when one of them is no version. */
function compareExtensionVersions(a: string, b: string): number | null {
  if (!isExtensionVersion(a) || !isExtensionVersion(b)) return null;
  const [left, right] = [a.split(".").map(Number), b.split(".").map(Number)];
  const differences = [0, 1, 2, 3].map((at) => (left[at] ?? 0) - (right[at] ?? 0));
  return differences.find((difference) => difference !== 0) ?? 0;
}
