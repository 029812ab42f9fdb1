import { normalizeFsPath } from "../drive/node-keys.ts";

/** "host" shows the document from its address, which is still on its way while "loading". */
export type HtmlPreviewMode = "host" | "loading" | "error";

export interface FileBreadcrumb {
  id: string;
  label: string;
  /** The folder that the drive shows for it; empty for the root of the container. */
  revealPath: string;
  clickable: boolean;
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
