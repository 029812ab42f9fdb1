import { observer } from "mobx-react-lite";
import { useEffect } from "react";
import { windowControlsReserve } from "../../components/tokens/sizes.ts";
import { labelMaximizeButton } from "../../components/window-controls/bind-window-controls.ts";
import {
  injectWindowControlsStyle,
  needsBrightWindowGlyphs,
  renderWindowControls,
} from "../../components/window-controls/window-controls.ts";
import { runtime } from "../../runtime.ts";

/** Keeps the window's own buttons, which stand in the document from its first frame on, in step. */
export const WindowControlsSync = observer(function WindowControlsSync() {
  const { controlsLayout: layout, isFullScreen } = runtime.frame;
  const { blocksShell, accountGateVisible } = runtime.wallpaperGate.state;
  const isGateShown = blocksShell || accountGateVisible;
  const isBright = needsBrightWindowGlyphs(isGateShown, runtime.theme.effectiveMode);
  const box = document.getElementById("window-controls");

  useEffect(() => {
    if (!box) return;
    injectWindowControlsStyle(document);
    box.innerHTML = renderWindowControls({ contentId: "window-controls-content", variant: layout });
  }, [box, layout]);

  useEffect(() => {
    if (!box) return;
    const isOnLeft = layout === "mac";
    box.toggleAttribute("data-shell-hidden", isFullScreen);
    Object.assign(box.style, {
      width: `${windowControlsReserve(layout)}px`,
      left: isOnLeft ? "0" : "auto",
      right: isOnLeft ? "auto" : "0",
      paddingLeft: isOnLeft ? "12px" : "0",
      paddingRight: layout === "linux" ? "12px" : "0",
    });
    box.style.setProperty("--tv-wc-glyph", isBright ? "var(--text-primary)" : "");
    labelMaximizeButton(box, { isFullScreen, isMac: window.tovane?.platform === "darwin" });
  }, [box, layout, isFullScreen, isBright]);

  return null;
});
