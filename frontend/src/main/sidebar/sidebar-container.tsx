import { observer } from "mobx-react-lite";
import { type ReactNode, useEffect } from "react";
import styled from "styled-components";
import { suspendNativeViews } from "#shared/runtime/workspace/frame/native-views.ts";
import { shellLayers } from "../../components/tokens/layers.ts";
import { titleStripHeight } from "../../components/tokens/sizes.ts";
import { runtime } from "../../runtime.ts";

const edgePeekStripWidthPx = 14;

const Wrapper = styled.div`
  flex: none;

  /* A narrow window keeps some room for a click beside the column. */
  > *,
  > * > * {
    max-width: calc(100vw - 48px);
  }

  &[data-floating] {
    position: absolute;
    inset: 0 auto 0 0;
    z-index: ${shellLayers.sidebar};
    border-radius: 0 var(--radius-lg) var(--radius-lg) 0;
    background: var(--shell-chrome-bg);
    box-shadow: 8px 0 28px rgb(0 0 0 / 34%);
  }
`;

const EdgeStrip = styled.div`
  position: absolute;
  inset: ${titleStripHeight}px auto 0 0;
  z-index: ${shellLayers.sidebarEdge};
  width: ${edgePeekStripWidthPx}px;
  -webkit-app-region: no-drag;
`;

const Backdrop = styled.div`
  position: absolute;
  inset: 0;
  z-index: ${shellLayers.sidebarBackdrop};
  background: rgb(0 0 0 / 28%);
  transition: opacity 160ms, visibility 160ms;

  &[inert] {
    visibility: hidden;
    opacity: 0;
  }
`;

/** A menu at the sidebar's foot reaches out of it, and would stay behind alone. */
export function leavePeek() {
  const isMenuOpen = document.querySelector('aside [aria-haspopup][aria-expanded="true"]');
  if (!isMenuOpen) runtime.frame.cancelPeek();
}

/** Holds the sidebar as a column, or over the page: for a peek from the edge, and in a narrow window. */
export const SidebarContainer = observer(function SidebarContainer(props: { children: ReactNode }) {
  const { frame } = runtime;
  const { overlaySidebar, sidebarPeekActive, sidebarPeeking, webNarrow } = frame;
  useSidebarPeekSuspension(sidebarPeekActive || overlaySidebar);

  return (
    <>
      <Wrapper data-floating={sidebarPeekActive || webNarrow || undefined}>
        {props.children}
      </Wrapper>
      {!frame.sidebarColumnVisible && !frame.isFullScreen && !webNarrow && (
        <EdgeStrip
          onPointerEnter={() => frame.requestPeek()}
          onPointerLeave={() => frame.sidebarPeeking || frame.cancelPeek()}
        />
      )}
      <Backdrop
        inert={!sidebarPeeking && !overlaySidebar}
        onPointerEnter={() => overlaySidebar || leavePeek()}
        onMouseDown={() => (overlaySidebar ? frame.hideSidebar() : frame.endPeek())}
      />
    </>
  );
});

/** Resolves when the pictures of pages can be painted that stand in their places. */
async function decodeBackdrops() {
  const pictures = document.querySelectorAll<HTMLImageElement>("[data-webcontents-host] > img");
  await Promise.allSettled([...pictures].map((picture) => picture.decode()));
}

/** Native views would lie above the sidebar. They go two frames late, when their pictures are painted. */
function useSidebarPeekSuspension(isActive: boolean) {
  useEffect(() => {
    if (!isActive) return;
    let hasSuspended = false;
    let hasEnded = false;
    const suspend = async () => {
      await decodeBackdrops();
      for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame);
      if (hasEnded) return;
      hasSuspended = true;
      suspendNativeViews("sidebar-peek", true, { muteAudio: false });
    };
    void suspend();
    return () => {
      hasEnded = true;
      if (hasSuspended) suspendNativeViews("sidebar-peek", false);
    };
  }, [isActive]);
}
