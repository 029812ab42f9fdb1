import { useEffect, useRef } from "react";
import styled from "styled-components";
import type { OverlayHostBridge } from "#shared/types/overlay-host.ts";
import { documentLayers } from "../components/tokens/layers.ts";
import { windowControlsReserve } from "../components/tokens/sizes.ts";
import { bindWindowControls } from "../components/window-controls/bind-window-controls.ts";
import { windowButtonLabels } from "../components/window-controls/window-button-labels.ts";
import {
  injectWindowControlsStyle,
  renderWindowControls,
} from "../components/window-controls/window-controls.ts";

const Strip = styled.div`
  position: fixed;
  top: 0;
  left: 0;
  z-index: ${documentLayers.windowControls};
  width: ${windowControlsReserve("mac")}px;
  height: 40px;
  padding-left: 12px;
  pointer-events: auto;
  -webkit-app-region: drag;
`;

/** On macOS a dialog covers the buttons of its window; these lie exactly above them. */
export function OverlayWindowControls({ host }: { host: OverlayHostBridge }) {
  const strip = useRef<HTMLDivElement>(null);

  useEffect(() => {
    if (!strip.current || !host.window) return;
    injectWindowControlsStyle(document);
    strip.current.innerHTML = renderWindowControls({
      contentId: "overlay-window-controls-content",
    });
    strip.current.dataset.labels = windowButtonLabels();
    return bindWindowControls(strip.current, host.window, true);
  }, [host]);

  return host.platform === "darwin" ? <Strip ref={strip} /> : null;
}
