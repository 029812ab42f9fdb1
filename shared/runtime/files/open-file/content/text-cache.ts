import type { FileLocation } from "../../../../types/tab-config.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { fileLocationKey } from "../../places/file-location.ts";

const keptTexts = 50;

/** In characters. Fifty of the longest texts would take a gigabyte. */
const longestKept = 1_000_000;

/** Texts of this page by their location, in front of the drive's cache. The oldest one goes first. */
const texts = new WeakMap<AppRuntime, Map<string, string>>();

function textsOf(runtime: AppRuntime): Map<string, string> {
  const known = texts.get(runtime) ?? new Map<string, string>();
  texts.set(runtime, known);
  return known;
}

/** Null for a file that is not known. */
export async function readCachedFileText(
  runtime: AppRuntime,
  location: FileLocation,
): Promise<string | null> {
  const known = textsOf(runtime).get(fileLocationKey(location));
  if (known !== undefined) return known;
  const text = await runtime.drive.cache.file.getCachedContent(location).catch(() => null);
  if (text !== null) keep(runtime, location, text);
  return text;
}

export function cacheFileText(runtime: AppRuntime, location: FileLocation, text: string) {
  keep(runtime, location, text);
  runtime.drive.cache.file.cacheTextContent(location, text).catch(() => {});
}

export function invalidateCachedFileText(runtime: AppRuntime, location: FileLocation) {
  textsOf(runtime).delete(fileLocationKey(location));
  runtime.drive.cache.file.invalidate(location).catch(() => {});
}

function keep(runtime: AppRuntime, location: FileLocation, text: string) {
  const known = textsOf(runtime);
  const key = fileLocationKey(location);
  if (text.length > longestKept) {
    known.delete(key);
    return;
  }
  const [oldest] = known.keys();
  if (!known.has(key) && known.size >= keptTexts && oldest) known.delete(oldest);
  known.set(key, text);
}
