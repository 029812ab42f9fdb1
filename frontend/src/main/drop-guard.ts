import { hasFileDrag } from "../components/drag/file-drag.ts";

/**
 * Takes what is dropped where nothing else does. The browser would open a file or a link in place of the program,
 * or beside it.
 */
export function installDropGuard(target: Window, onFiles: () => void) {
  const guard = (event: DragEvent) => {
    const { dataTransfer, defaultPrevented, type } = event;
    if (!dataTransfer || defaultPrevented) return;
    const hasFiles = hasFileDrag(dataTransfer);
    // Text and links can be dropped into what is being written.
    if (!hasFiles && isEditable(event.target)) return;
    event.preventDefault();
    dataTransfer.dropEffect = hasFiles ? "copy" : "none";
    if (hasFiles && type === "drop") onFiles();
  };
  target.addEventListener("dragover", guard);
  target.addEventListener("drop", guard);
}

function isEditable(target: EventTarget | null): boolean {
  if (!(target instanceof HTMLElement)) return false;
  return target.isContentEditable || target.matches("input, textarea");
}
