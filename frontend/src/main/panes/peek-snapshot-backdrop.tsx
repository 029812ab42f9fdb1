import { observer } from "mobx-react-lite";
import { type RefObject, useLayoutEffect } from "react";
import type { OpenTab } from "#shared/runtime/workspace/tabs/open-tab.ts";
import { runtime } from "../../runtime.ts";

/** So long a page may take to come back above its picture. */
const returnMs = 500;

export interface TabPictureProps {
  tab: OpenTab;
  isShown: boolean;
  /** What the tab is drawn in. */
  layer: RefObject<HTMLElement | null>;
}

/** Has the picture of a page in its place while the sidebar slides over it: the page itself would lie above that. */
export const PeekSnapshotBackdrop = observer(function PeekSnapshotBackdrop({
  tab,
  isShown,
  layer,
}: TabPictureProps) {
  const { frame, tabs } = runtime;
  const isWanted = isShown && frame.sidebarPeekActive;
  const uri = isWanted && tabs.snapshots.getBackdrop(tabs.snapshotKeyForTab(tab))?.uri;
  useLayoutEffect(() => {
    const place = layer.current?.querySelector("[data-webcontents-host]");
    if (!place || !uri) return;
    // A background would be painted some frames after it was set.
    const picture = Object.assign(new Image(), { src: uri, alt: "", decoding: "sync" });
    picture.style.cssText =
      "position: absolute; width: 100%; height: 100%; object-fit: cover; object-position: top left";
    place.append(picture);
    return () => void setTimeout(() => picture.remove(), returnMs);
  }, [layer, uri]);
  return null;
});
