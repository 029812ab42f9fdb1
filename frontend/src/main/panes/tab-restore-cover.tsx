import { observer } from "mobx-react-lite";
import { useState } from "react";
import { createPortal } from "react-dom";
import styled from "styled-components";
import { runtime } from "../../runtime.ts";
import type { TabPictureProps } from "./peek-snapshot-backdrop.tsx";

const Cover = styled.img`
  position: absolute;
  inset: 0;
  z-index: 10;
  width: 100%;
  height: 100%;
  object-fit: cover;
  object-position: top;
  pointer-events: none;

  &[data-leaving] {
    opacity: 0;
    transition: opacity 220ms ease;
  }
`;

/** The last picture of a tab stands for its content until that is there again. */
export const TabRestoreCover = observer(function TabRestoreCover({ tab, layer }: TabPictureProps) {
  const { lifecycle, snapshots } = runtime.tabs;
  const key = runtime.tabs.snapshotKeyForTab(tab);
  const state = lifecycle?.getSubject(key)?.state;
  const isNeeded = state === "restoring" || state === "suspending" || state === "suspended";
  const [isDrawn, setDrawn] = useState(isNeeded);
  if (isNeeded && !isDrawn) setDrawn(true);
  const uri = isDrawn && snapshots.get(key)?.uri;
  if (!uri) return null;
  const cover = (
    <Cover
      data-leaving={!isNeeded || undefined}
      src={uri}
      alt=""
      // It is there in the first frame of the tab. A background would come some frames later.
      decoding="sync"
      onTransitionEnd={() => setDrawn(false)}
    />
  );
  const place = layer.current?.querySelector("[data-webcontents-host]");
  return place ? createPortal(cover, place) : cover;
});
