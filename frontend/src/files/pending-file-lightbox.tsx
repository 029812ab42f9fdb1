/*
 * Opens a pending attachment in a lightbox and disposes its content afterwards. The first effect
 * finds the content, the second owns it once it is in state.
 */
import { useEffect, useState } from "react";
import type { FileContent } from "#shared/runtime/files/open-file/file-content.ts";
import { contentOfKeptFile } from "#shared/runtime/files/open-file/kept-file-content.ts";
import { contentOfPendingFile } from "#shared/runtime/files/open-file/pending-file-content.ts";
import type { PendingFile } from "#shared/runtime/files/thread-files.ts";
import { runtime } from "../runtime.ts";
import { FileContentLightbox } from "./file-content-lightbox.tsx";

interface PendingFileLightboxProps {
  file: PendingFile;
  onClose(): void;
  onOpenInTab?(): void;
}

/** Shows an attachment of a message box that belongs to no thread yet. */
export function PendingFileLightbox({ file, onClose, onOpenInTab }: PendingFileLightboxProps) {
  const [content, setContent] = useState<FileContent | null>(null);
  useEffect(() => {
    // Belongs to one run of the effect. Content that arrives after a close or a change of file
    // never reaches state, so it is disposed on the spot.
    let isClosed = false;
    const open = async () => {
      const found = contentOfPendingFile(runtime, file) ?? (await contentOfKeptFile(runtime, file));
      if (isClosed) found?.dispose();
      else setContent(found);
    };
    open().catch(() => {});
    return () => {
      isClosed = true;
    };
  }, [file]);
  // Disposes the previous content when another replaces it, and the last one on unmount.
  useEffect(() => () => content?.dispose(), [content]);
  return content && <FileContentLightbox {...{ content, onClose, onOpenInTab }} />;
}
