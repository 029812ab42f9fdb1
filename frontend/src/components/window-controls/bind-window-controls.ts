import type { HostWindow } from "#shared/types/shell-bridge.ts";

/** Connects the buttons in a container to the window; answers what undoes it. */
export function bindWindowControls(
  container: Element,
  host: HostWindow,
  isMac: boolean,
): () => void {
  let isFullScreen = false;

  const refreshLabel = () => labelMaximizeButton(container, { isFullScreen, isMac });

  // On the container, so that the buttons may be drawn anew.
  const onClick = (event: Event) => {
    if (!(event.target instanceof Element)) return;
    const control = event.target.closest("[data-window-control]");
    if (!control) return;
    const name = control.getAttribute("data-window-control");
    if (name === "close") host.close?.();
    else if (name === "minimize") host.minimize?.();
    else if (isMac || isFullScreen) host.toggleFullScreen?.();
    else host.toggleMaximize?.();
  };

  refreshLabel();
  container.addEventListener("click", onClick);
  const unsubscribe = host.onFullScreenChange?.((value) => {
    isFullScreen = Boolean(value);
    refreshLabel();
  });
  const stopFollowing = host.onMaximizedChange?.((value) => {
    container.toggleAttribute("data-maximized", Boolean(value));
    refreshLabel();
  });
  return () => {
    container.removeEventListener("click", onClick);
    unsubscribe?.();
    stopFollowing?.();
  };
}

export function labelMaximizeButton(
  container: Element,
  { isFullScreen, isMac }: { isFullScreen: boolean; isMac: boolean },
) {
  const toggle = container.hasAttribute("data-maximized") ? "Restore window" : "Maximize window";
  const enlarge = isMac ? "Enter full screen" : toggle;
  const button = container.querySelector('[data-window-control="maximize"]');
  button?.setAttribute("aria-label", isFullScreen ? "Exit full screen" : enlarge);
}
