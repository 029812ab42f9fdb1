/*
 * Renders nothing itself: it reads the frame, gate and theme state and writes the outcome onto the
 * element with the id `window-controls`, which React does not own. As an observer it renders again
 * when a value it read changes, and the effect then applies style, place, visibility, glyph colour
 * and labels together.
 */
import { observer } from "mobx-react-lite";
import { useEffect } from "react";
import { labelWindowButtons } from "../../components/window-controls/bind-window-controls.ts";
import { windowButtonLabels } from "../../components/window-controls/window-button-labels.ts";
import {
  injectWindowControlsStyle,
  needsBrightWindowGlyphs,
  placeWindowControls,
} from "../../components/window-controls/window-controls.ts";
import { runtime } from "../../runtime.ts";

/** Keeps the window's own buttons, which stand in the document from its first frame on, in step. */
export const WindowControlsSync = observer(function WindowControlsSync() {
  const { controlsLayout: layout, isFullScreen } = runtime.frame;
  const { blocksShell, accountGateVisible } = runtime.wallpaperGate.state;
  const isGateShown = blocksShell || accountGateVisible;
  const isBright = needsBrightWindowGlyphs(isGateShown, runtime.theme.effectiveMode);
  const labels = windowButtonLabels();
  const box = document.getElementById("window-controls");

  useEffect(() => {
    if (!box) return;
    injectWindowControlsStyle(document);
    placeWindowControls(box, layout);
    box.toggleAttribute("data-shell-hidden", isFullScreen);
    // An empty value removes the property, so a glyph that need not be bright falls back to
    // whatever the stylesheet gives it.
    box.style.setProperty("--tv-wc-glyph", isBright ? "var(--text-primary)" : "");
    box.dataset.labels = labels;
    labelWindowButtons(box, { isFullScreen, isMac: window.tovane?.platform === "darwin" });
  }, [box, layout, isFullScreen, isBright, labels]);

  return null;
});
