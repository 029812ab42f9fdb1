import { lstatSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { attempt } from "#shared/attempt.ts";
import { parseRecord } from "#shared/json.ts";
import type { ChromeWebStoreBundle } from "#shared/types/extensions.ts";
import type { AppData, ExtensionBundle } from "../start/app-data.ts";
import { describeExtension } from "./describe-extension.ts";
import { safeOutputPath } from "./safe-output-path.ts";

export const manifestFile = "manifest.json";

export const isExtensionVersion = (version: string | null): version is string =>
  /^\d+(\.\d+){0,3}$/.test(version ?? "");

/**
 * An extension that lies on this device. Null for one that is missing, of another version or unreadable. Throws for one
 * that can't run, so that the store isn't asked for it at each start.
 */
export function readBundle(appData: AppData, place: ExtensionBundle): ChromeWebStoreBundle | null {
  const { extensionId, version, hash: bundleHash } = place;
  const bundleDir = appData.global.extensionBundleDir(place);
  /** By their paths as the extension writes them. */
  const readFile = (name: string) =>
    attempt(() => {
      const path = safeOutputPath(bundleDir, name);
      return lstatSync(path).isFile() ? readFileSync(path) : null;
    }) ?? null;
  const manifest = parseRecord(attempt(() => readFileSync(join(bundleDir, manifestFile), "utf8")));
  if (!manifest || versionOf(manifest) !== version) return null;
  const description = describeExtension(extensionId, manifest, readFile);
  const reason = "it is made for an older kind of browser (manifest version 2)";
  const refusal = `${description.name} can't run here: ${reason}.`;
  const isOld = manifest.manifest_version !== 3;
  return {
    extensionId,
    version,
    bundleHash,
    bundleDir,
    ...description,
    ...(isOld && { refusal }),
  };
}

export const versionOf = ({ version }: Record<string, unknown>) => String(version ?? "");
