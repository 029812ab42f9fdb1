/*
 * Lets one click listener on a container drive the window, and keeps the buttons' spoken labels in
 * step with its state. Full screen is remembered in a local variable, the maximized state as an
 * attribute on the container; either change from the host writes the labels again. Buttons drawn
 * anew later still work on a click, but get labels only at the next refresh.
 */
import type { HostWindow } from "#shared/types/shell-bridge.ts";

/** Connects the buttons in a container to the window; answers what undoes it. */
export function bindWindowControls(
  container: HTMLElement,
  host: HostWindow,
  isMac: boolean,
): () => void {
  let isFullScreen = false;

  const refreshLabels = () => labelWindowButtons(container, { isFullScreen, isMac });

  // On the container, so that the buttons may be drawn anew.
  const onClick = (event: Event) => {
    // A click may land on the glyph inside a button, so the search goes upwards from the target.
    if (!(event.target instanceof Element)) return;
    const control = event.target.closest("[data-window-control]");
    if (!control) return;
    const name = control.getAttribute("data-window-control");
    // Every other name counts as maximize. Outside macOS that button leaves full screen first and
    // only otherwise toggles maximized.
    if (name === "close") host.close?.();
    else if (name === "minimize") host.minimize?.();
    else if (isMac || isFullScreen) host.toggleFullScreen?.();
    else host.toggleMaximize?.();
  };

  refreshLabels();
  container.addEventListener("click", onClick);
  const unsubscribe = host.onFullScreenChange?.((value) => {
    isFullScreen = Boolean(value);
    refreshLabels();
  });
  const stopFollowing = host.onMaximizedChange?.((value) => {
    // Set before the refresh, which reads this attribute to choose between restore and maximize.
    container.toggleAttribute("data-maximized", Boolean(value));
    refreshLabels();
  });
  return () => {
    container.removeEventListener("click", onClick);
    unsubscribe?.();
    stopFollowing?.();
  };
}

export interface WindowButtonLabels {
  close: string;
  minimize: string;
  maximize: string;
  restore: string;
  enterFullScreen: string;
  exitFullScreen: string;
}

const englishLabels: WindowButtonLabels = {
  close: "Close window",
  minimize: "Minimize window",
  maximize: "Maximize window",
  restore: "Restore window",
  enterFullScreen: "Enter full screen",
  exitFullScreen: "Exit full screen",
};

export function labelWindowButtons(
  container: HTMLElement,
  { isFullScreen, isMac }: { isFullScreen: boolean; isMac: boolean },
) {
  // Labels in `data-labels` replace the English ones as a whole, so the JSON needs all six texts.
  const { labels } = container.dataset;
  const { close, minimize, ...texts }: WindowButtonLabels = labels
    ? JSON.parse(labels)
    : englishLabels;
  const toggle = container.hasAttribute("data-maximized") ? texts.restore : texts.maximize;
  const enlarge = isMac ? texts.enterFullScreen : toggle;
  // Full screen outweighs the rest: a maximized window in full screen gets the exit text, not the
  // restore text.
  const maximize = isFullScreen ? texts.exitFullScreen : enlarge;
  for (const [control, label] of Object.entries({ close, minimize, maximize })) {
    container
      .querySelector(`[data-window-control="${control}"]`)
      ?.setAttribute("aria-label", label);
  }
}
