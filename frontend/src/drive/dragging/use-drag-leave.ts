import { useEffect } from "react";
import type { DriveDragging } from "#shared/runtime/files/drive/dragging/drive-dragging.ts";

/** Notices when a drag has left all lists of the drive. A row that was scrolled away under it is not told. */
export function useDragLeave(dragging: DriveDragging) {
  useEffect(() => {
    const follow = ({ relatedTarget, target, type }: DragEvent) => {
      const place = type === "dragleave" ? relatedTarget : target;
      const isInList = place instanceof Element && place.closest("[data-drive-list]");
      if (!isInList) dragging.leave();
    };
    const aborter = new AbortController();
    const options = { capture: true, signal: aborter.signal };
    window.addEventListener("dragover", follow, options);
    window.addEventListener("dragleave", follow, options);
    return () => aborter.abort();
  }, [dragging]);
}
