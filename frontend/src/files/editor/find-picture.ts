import { resolveFilePreviewSrc } from "#shared/runtime/files/content/preview-src.ts";
import type { FileContent } from "#shared/runtime/files/file-content.ts";
import { canRunAsScript } from "#shared/url/link-checks.ts";
import { runtime } from "../../runtime.ts";
import { pathBeside } from "./path-beside.ts";

/** Where a picture of a document is loaded from. */
export async function findPicture({ filePath, location }: FileContent, src: string) {
  const file = pathBeside(filePath, src);
  if (!file) return canRunAsScript(src) ? null : src;
  if (location?.type !== "container") return null;
  return resolveFilePreviewSrc(runtime, { ...location, driveItemId: undefined, path: file.path });
}
