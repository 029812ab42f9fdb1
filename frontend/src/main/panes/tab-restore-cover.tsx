import { observer } from "mobx-react-lite";
import { useState } from "react";
import styled from "styled-components";
import { runtime } from "../../runtime.ts";

const Cover = styled.div`
  position: absolute;
  inset: 0;
  z-index: 10;
  background: top / cover no-repeat;
  pointer-events: none;

  &[data-leaving] {
    opacity: 0;
    transition: opacity 220ms ease;
  }
`;

/** The last picture of a tab lies over it until its content is there again. */
export const TabRestoreCover = observer(function TabRestoreCover({ tabId }: { tabId: string }) {
  const { lifecycle, snapshots } = runtime.tabs;
  const state = lifecycle?.getSubject(tabId)?.state;
  const isNeeded = state === "restoring" || state === "suspending" || state === "suspended";
  const [isDrawn, setDrawn] = useState(isNeeded);
  if (isNeeded && !isDrawn) setDrawn(true);
  const uri = isDrawn && snapshots.get(tabId)?.uri;
  if (!uri) return null;
  return (
    <Cover
      data-leaving={!isNeeded || undefined}
      style={{ backgroundImage: `url("${uri}")` }}
      onTransitionEnd={() => setDrawn(false)}
    />
  );
});
