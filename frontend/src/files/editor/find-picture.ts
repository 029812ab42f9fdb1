import { resolveFilePreviewSrc } from "#shared/runtime/files/content/preview-src.ts";
import type { FileContent } from "#shared/runtime/files/file-content.ts";
import { canRunAsScript } from "#shared/url/link-checks.ts";
import { runtime } from "../../runtime.ts";

/** Where a picture of a document is loaded from. The address of one beside the file leads there from the file. */
export async function findPicture({ filePath, location }: FileContent, src: string) {
  if (/^([a-z][a-z\d+.-]*:|\/\/)/i.test(src)) return canRunAsScript(src) ? null : src;
  if (location?.type !== "container") return null;
  const folder = filePath.split("/").map(encodeURIComponent).join("/");
  const { pathname } = new URL(src, `https://container/${folder}`);
  const path = decodeURIComponent(pathname.slice(1));
  return resolveFilePreviewSrc(runtime, { ...location, driveItemId: undefined, path });
}
