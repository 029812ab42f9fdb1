import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { type ReactNode, useEffect } from "react";
import styled from "styled-components";
import { onDemand } from "../../components/on-demand.tsx";
import { useShortcut } from "../../components/shortcut/use-shortcut.ts";
import { runtime } from "../../runtime.ts";
import { windowControlsRoom } from "./window-controls-room.ts";

const WindowControlsSync = onDemand(
  async () => (await import("./window-controls-sync.tsx")).WindowControlsSync,
  () => true,
);

/** Tells what stands in a top corner how much room the window's own buttons, which lie above all, take there. */
const Frame = styled.div<{ $roomLeft: number; $roomRight: number }>`
  --window-controls-left: ${({ $roomLeft }) => $roomLeft}px;
  --window-controls-right: ${({ $roomRight }) => $roomRight}px;
  --shell-window-bg: transparent;
  --shell-chrome-bg: var(--tovane-shell-surface-bg);
  position: relative;
  height: 100vh;
  height: 100dvh;
  overflow: clip;
  background: var(--bg-main);
  color: var(--text-primary);
`;

const ToneOverlay = styled.div`
  position: absolute;
  inset: 0;
  z-index: 1;
  pointer-events: none;
`;

const Content = styled.div`
  position: relative;
  z-index: 2;
  display: flex;
  flex-direction: column;
  height: 100%;
`;

/** What every screen sits in. */
export const WindowFrame = observer(function WindowFrame({ children }: { children: ReactNode }) {
  const { frame } = runtime;
  const tone = window.tovane?.windowAppearance?.rootOverlayBackground;
  const room = windowControlsRoom(frame);

  useEffect(showNativeGlass, []);
  useShortcut("Escape", leaveFullScreen, { name: t`Exit full screen` });

  return (
    <Frame
      data-window-fullscreen={frame.isFullScreen}
      $roomLeft={room.left}
      $roomRight={room.right}
    >
      <ToneOverlay data-window-tone-overlay style={{ background: tone }} />
      <Content>{children}</Content>
      {frame.hasWindowControls && <WindowControlsSync />}
    </Frame>
  );
});

/** Ends with the frame: the error screen that takes its place needs a background. */
function showNativeGlass() {
  if (window.tovane?.windowAppearance?.nativeGlassEnabled !== true) return;
  const elements = [document.documentElement, document.body];
  for (const { dataset } of elements) dataset.nativeGlass = "1";
  return () => {
    for (const { dataset } of elements) delete dataset.nativeGlass;
  };
}

function leaveFullScreen(): boolean {
  if (!runtime.frame.isFullScreen) return false;
  window.tovane?.window?.toggleFullScreen?.();
  return true;
}
