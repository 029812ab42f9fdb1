import { randomUUID, webcrypto } from "node:crypto";
import { existsSync, lstatSync, readFileSync } from "node:fs";
import { mkdir, rename, rm, rmdir, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { attempt } from "#shared/attempt.ts";
import { parseRecord } from "#shared/json.ts";
import type { ChromeWebStoreBundle, WantedExtensionBundle } from "#shared/types/extensions.ts";
import { originOf } from "#shared/url/web-search.ts";
import { fetchWeb } from "../fetch-web.ts";
import type { Shell } from "../shell.ts";
import { serviceUrl } from "../windows/loading/shell-page-url.ts";
import { extensionIdFromPublicKey, isSignatureValid, readCrxPackage } from "./crx-package.ts";
import { describeExtension, type ReadExtensionFile } from "./describe-extension.ts";
import { safeOutputPath } from "./safe-output-path.ts";
import { readArchiveFile, unpackArchive } from "./unpack-archive.ts";

/** Which browser the store is to have packages for. */
const CHROME_VERSION = "130.0.0.0";

const EXTENSION_ID_RE = /^[a-z]{32}$/;
const EXTENSION_VERSION_RE = /^\d+(\.\d+){0,3}$/;

const MAX_PACKAGE_BYTES = 256 * 2 ** 20;

/** Without a byte for so long the line counts as broken. */
const PATIENCE_MS = 30_000;

const manifestFile = "manifest.json";

export function buildCrxDownloadUrl(extensionId: string, apiBaseUrl: string): string {
  if (!EXTENSION_ID_RE.test(extensionId)) throw new Error("Invalid Chrome Web Store extension id");
  const query = new URLSearchParams({
    response: "redirect",
    prodversion: CHROME_VERSION,
    acceptformat: "crx2,crx3",
    x: `id=${extensionId}&uc`,
  });
  const origin = originOf(import.meta.env.WEB_STORE_UPDATE_ORIGIN, apiBaseUrl);
  return `${origin}/service/update2/crx?${query}`;
}

/**
 * Puts the files of an extension on this device, unless they are here: the exact ones that are asked for, or what the
 * store has now. All users of the device share them.
 */
export async function materializeChromeWebStoreExtension(
  shell: Shell,
  { extensionId, expectedVersion = null, expectedHash = null }: WantedExtensionBundle,
): Promise<ChromeWebStoreBundle> {
  const url = buildCrxDownloadUrl(extensionId, serviceUrl(shell.environment));
  const stored = reuseExistingBundle(shell, extensionId, expectedVersion, expectedHash);
  if (stored) return stored;

  const file = await fetchCrx(shell, new URL(url));
  const bundleHash = Buffer.from(await webcrypto.subtle.digest("SHA-256", file)).toString("hex");
  const { archive, signer } = readCrxPackage(file);
  const manifest = parseManifest(archive);
  const isAskedFor =
    signer !== null &&
    extensionIdFromPublicKey(signer.publicKey) === extensionId &&
    (await isSignatureValid(signer));
  if (!isAskedFor) throw new Error(`Downloaded CRX identity mismatch for ${extensionId}`);
  // Its id is made of the key, so another one would give it the place of another extension.
  manifest.key = signer.publicKey.toString("base64");

  const version = versionOf(manifest);
  if (!version) throw new Error("Extension manifest is missing version");
  if (!EXTENSION_VERSION_RE.test(version)) throw new Error(`Invalid extension version: ${version}`);
  if (expectedVersion && version !== expectedVersion) {
    const difference = compareExtensionVersions(version, expectedVersion);
    if (difference === null || difference < 0) {
      throw new Error(`Downloaded extension version changed from ${expectedVersion} to ${version}`);
    }
  }
  const place = { extensionId, version, hash: bundleHash };
  const bundleDir = shell.appData.global.extensionBundleDir(place);
  if (readManifest(bundleDir)?.version !== version) await writeBundle(bundleDir, archive, manifest);
  const description = describeExtension(extensionId, manifest, filesIn(bundleDir));
  return { extensionId, version, bundleHash, bundleDir, ...description };
}

/** Null for one that is missing, of another version or unreadable. */
function reuseExistingBundle(
  { appData }: Shell,
  extensionId: string,
  version: string | null,
  hash: string | null,
): ChromeWebStoreBundle | null {
  if (!version || !EXTENSION_VERSION_RE.test(version) || !/^[0-9a-f]{64}$/.test(hash ?? "")) {
    return null;
  }
  const bundleHash = hash as string;
  const bundleDir = appData.global.extensionBundleDir({ extensionId, version, hash: bundleHash });
  const manifest = readManifest(bundleDir);
  if (!manifest || versionOf(manifest) !== version) return null;
  const description = describeExtension(extensionId, manifest, filesIn(bundleDir));
  return { extensionId, version, bundleHash, bundleDir, ...description };
}

const readManifest = (folder: string) =>
  parseRecord(attempt(() => readFileSync(join(folder, manifestFile), "utf8")));

const versionOf = ({ version }: Record<string, unknown>) => String(version ?? "");

/** By their paths as the extension writes them. */
function filesIn(folder: string): ReadExtensionFile {
  return (name) =>
    attempt(() => {
      const path = safeOutputPath(folder, name);
      return lstatSync(path).isFile() ? readFileSync(path) : null;
    }) ?? null;
}

async function fetchCrx({ clock }: Shell, url: URL): Promise<Buffer<ArrayBuffer>> {
  const line = new AbortController();
  const hangUp = () => line.abort(new Error("The extension store has stopped answering"));
  let stopWaiting = clock.after(PATIENCE_MS, hangUp);
  try {
    const answer = await fetchWeb(url, { signal: line.signal });
    if (!answer.ok) {
      throw new Error(`CRX download failed: ${answer.status} ${answer.statusText}`);
    }
    const chunks: Uint8Array[] = [];
    let size = 0;
    for await (const chunk of answer.body ?? []) {
      stopWaiting();
      stopWaiting = clock.after(PATIENCE_MS, hangUp);
      size += chunk.length;
      if (size > MAX_PACKAGE_BYTES) throw new Error("The extension is too large.");
      chunks.push(chunk);
    }
    return Buffer.concat(chunks);
  } catch (error) {
    // What broke the line says more than that it broke.
    throw line.signal.aborted ? line.signal.reason : error;
  } finally {
    stopWaiting();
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
  if (!EXTENSION_VERSION_RE.test(a) || !EXTENSION_VERSION_RE.test(b)) return null;
  const [left, right] = [a.split(".").map(Number), b.split(".").map(Number)];
  const differences = [0, 1, 2, 3].map((at) => (left[at] ?? 0) - (right[at] ?? 0));
  return differences.find((difference) => difference !== 0) ?? 0;
}
