/*
 * Builds the props through which a document's editor reaches other files: pictures to show or
 * copy, links to follow and files to add. The callbacks all close over the one content they were
 * made for, so another document needs a new set.
 */
import { splitFsPath } from "#shared/runtime/files/drive/node-keys.ts";
import { addFilesBeside } from "#shared/runtime/files/open-file/content/add-beside.ts";
import type { FileContent } from "#shared/runtime/files/open-file/file-content.ts";
import { failureText } from "#shared/runtime/ground/api/failure-text.ts";
import { encodeSegment } from "#shared/url/build-deep-link.ts";
import type { AddedFile, DocumentProps } from "../../editor/document/document-props.ts";
import { runtime } from "../../runtime.ts";
import { pictureGateOf } from "./document-pictures.ts";
import { findPicture, readPicture } from "./find-picture.ts";
import { openDocumentLink } from "./open-document-link.ts";

/** Binds the editor of a document to the files around that. */
export function besideDocument(
  content: FileContent,
): Pick<
  DocumentProps,
  "addFiles" | "folder" | "onLinkOpen" | "pictureGate" | "readPicture" | "resolvePicture"
> {
  const { computerId, containerId, filePath } = content;
  const hasFolder = containerId !== undefined || computerId !== undefined;
  // The id goes in front because the same path can exist in more than one container or computer.
  return {
    folder: `${containerId ?? computerId}:${splitFsPath(filePath).dirPath}`,
    readPicture: (src) => readPicture(content, src),
    // Drops the answer of whether the page shows the target.
    onLinkOpen: (href, options) => void openDocumentLink(content, href, options),
    resolvePicture: (src) => findPicture(content, src),
    pictureGate: pictureGateOf(content),
    addFiles: hasFolder ? (files) => addFiles(content, files) : undefined,
  };
}

/**
 * A failure ends here as a toast and an empty list, so the editor needs no error handling of its
 * own.
 */
async function addFiles({ target }: FileContent, files: readonly File[]): Promise<AddedFile[]> {
  try {
    const added = await addFilesBeside(runtime, target, files);
    // The address is just the encoded name, without a folder, and so is relative to the document.
    return added.map((one) => ({ ...one, address: encodeSegment(one.name) }));
  } catch (error) {
    runtime.toast.error(failureText(error));
    return [];
  }
}
