import { normalizeFsPath } from "../drive/node-keys.ts";
import { extensionOf } from "../file-kinds.ts";

export type MediaKind = "image" | "video" | "audio";

const mediaExtensions: Record<MediaKind, RegExp> = {
  image: /^(png|jpe?g|gif|webp|bmp|ico|avif|svg)$/,
  video: /^(mp4|webm|mov|m4v|ogv)$/,
  audio: /^(mp3|wav|m4a|aac|ogg|flac|opus)$/,
};

/** "host" shows the document from its address, which is still on its way while "loading". */
export type HtmlPreviewMode = "host" | "loading" | "error";

export interface FileBreadcrumb {
  id: string;
  label: string;
  /** The folder that the drive shows for it; empty for the root of the container. */
  revealPath: string;
  clickable: boolean;
}

export function mediaKindFromPath(path: string): MediaKind | null {
  const extension = extensionOf(path);
  const kinds = Object.keys(mediaExtensions) as MediaKind[];
  return kinds.find((kind) => mediaExtensions[kind].test(extension)) ?? null;
}

/** Whether a file of this extension is a document that a frame can show. */
export function isPreviewableExtension(extension: string): boolean {
  return /^(html?|svg)$/.test(extension);
}

export function htmlPreviewModeFor(
  extension: string,
  previewSrc: string | null,
  previewSrcResolved: boolean,
): HtmlPreviewMode | null {
  if (!isPreviewableExtension(extension)) return null;
  if (previewSrc) return "host";
  return previewSrcResolved ? "error" : "loading";
}

export function fileBreadcrumbs(file: {
  filePath: string;
  containerName: string | null;
}): FileBreadcrumb[] {
  const names = normalizeFsPath(file.filePath).split("/").filter(Boolean);
  const crumbs = names.map((label, index) => {
    const folder = names.slice(0, index === names.length - 1 ? index : index + 1);
    return {
      id: names.slice(0, index + 1).join("/"),
      label,
      revealPath: folder.join("/"),
      clickable: true,
    };
  });
  const { containerName: label } = file;
  return label ? [{ id: "container", label, revealPath: "", clickable: true }, ...crumbs] : crumbs;
}
