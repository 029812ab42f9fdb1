import { lastPathSegment } from "#shared/last-path-segment.ts";
import { addedFileUrl } from "#shared/runtime/files/open-file/content/add-beside.ts";
import { resolveFileLocation } from "#shared/runtime/files/open-file/content/locate-file.ts";
import { resolveFilePreviewSrc } from "#shared/runtime/files/open-file/content/preview-src.ts";
import { readMedia } from "#shared/runtime/files/open-file/content/read-file.ts";
import type { FileContent } from "#shared/runtime/files/open-file/file-content.ts";
import { mediaKindFromPath } from "#shared/types/file-types.ts";
import { canRunAsScript } from "#shared/url/link-checks.ts";
import { pathBeside } from "#shared/url/path-beside.ts";
import { runtime } from "../../runtime.ts";

/** Where a picture of a document is loaded from. Who observes that looks again once the picture changes. */
export async function findPicture(content: FileContent, src: string) {
  const { filePath, location, target } = content;
  const file = pathBeside(filePath, src);
  if (!file) return canRunAsScript(src) ? null : src;
  content.shownFiles.reportObserved();
  const { path } = file;
  const added = addedFileUrl(target, path);
  if (added || !location) return added ?? null;
  if (location.type === "computer") {
    return (await readMedia(runtime, { location: { ...location, path } })).url;
  }
  return resolveFilePreviewSrc(runtime, { ...location, driveItemId: undefined, path });
}

/**
 * A picture that lies beside a document, to be put beside another one. No other file goes along: whoever wrote the text
 * may have named any, and others may read the new place.
 */
export async function readPicture({ filePath, location, target }: FileContent, src: string) {
  const path = pathBeside(filePath, src)?.path;
  if (!path || !location || mediaKindFromPath(path) !== "image") return null;
  const place = { ...location, driveItemId: undefined, path };
  const resolved = await resolveFileLocation(runtime, { location: place });
  const url = addedFileUrl(target, path) ?? (resolved && (await readMedia(runtime, resolved)).url);
  if (!url) return null;
  const picture = await (await fetch(url)).blob();
  return new File([picture], lastPathSegment(path), { type: picture.type });
}
