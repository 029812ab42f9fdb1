import { extname } from "node:path";
import { ownValue } from "#shared/json.ts";

/** The type of a stored picture is known by the ending of its file alone. */
const typesByExtension = {
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".webp": "image/webp",
  ".avif": "image/avif",
  ".gif": "image/gif",
  ".svg": "image/svg+xml",
  ".ico": "image/x-icon",
};

/** Without parameters, such as a charset. */
export function mediaTypeOf(contentType: string): string {
  return (contentType.split(";")[0] ?? "").trim().toLowerCase();
}

export function isWindowsIcon(contentType: string): boolean {
  return ["image/x-icon", "image/vnd.microsoft.icon"].includes(mediaTypeOf(contentType));
}

/** Undefined for a file that is no picture we know. */
export function typeOfFile(path: string): string | undefined {
  return ownValue(typesByExtension, extname(path).toLowerCase());
}

/** Empty for what is no picture we know. */
export function extensionFor(contentType: string): string {
  if (isWindowsIcon(contentType)) return ".ico";
  const type = mediaTypeOf(contentType);
  const known = Object.entries(typesByExtension).find(([, ofExtension]) => ofExtension === type);
  return known?.[0] ?? "";
}
