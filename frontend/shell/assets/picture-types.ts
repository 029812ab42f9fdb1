import { ownValue } from "#shared/json.ts";
import { extensionOf, IMAGE_MIME_BY_EXTENSION } from "#shared/types/file-types.ts";

/** Without parameters, such as a charset. */
export function mediaTypeOf(contentType: string): string {
  return (contentType.split(";")[0] ?? "").trim().toLowerCase();
}

export function isWindowsIcon(contentType: string): boolean {
  return ["image/x-icon", "image/vnd.microsoft.icon"].includes(mediaTypeOf(contentType));
}

/** Undefined for a file that is no picture we know. */
export function typeOfFile(path: string): string | undefined {
  return ownValue(IMAGE_MIME_BY_EXTENSION, extensionOf(path));
}

/** Empty for what is no picture we know. */
export function extensionFor(contentType: string): string {
  if (isWindowsIcon(contentType)) return ".ico";
  const type = mediaTypeOf(contentType);
  const known = Object.entries(IMAGE_MIME_BY_EXTENSION).find(([, known]) => known === type);
  return known ? `.${known[0]}` : "";
}
