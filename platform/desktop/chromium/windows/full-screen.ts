/** The page that fills the window, and what lies above it all the same. */
export interface FullScreen {
  /** Chromium has the frame of such a page fill it by itself, soon after the page has told of that. */
  whenFilled(): Promise<void>;
  enter(frame: HTMLElement): Promise<void>;
  leave(): Promise<void>;
  isFilledBy(frame: HTMLElement): boolean;
  /** Frames lie in another order by now. */
  arrange(): void;
  /** To be called when another frame has got the keyboard, of which this page hears nothing. */
  shareEscape(): void;
}

interface KeyboardLock {
  lock(codes: string[]): Promise<void>;
  unlock(): void;
}

/** Runs in the host page. */
export function installFullScreen() {
  let filling: HTMLElement | null = null;
  let raised: HTMLElement[] = [];
  const layerOf = ({ style }: HTMLElement) => Number(style.zIndex);

  // Chromium would end the full screen by an Escape that is for what lies above the page.
  const { keyboard } = navigator as unknown as { keyboard: KeyboardLock };
  const longestPressMs = 250;
  const longestFillMs = 3000;
  let keepsEscape = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const shareEscape = () => {
    const isAbove = !!document.fullscreenElement && !!document.activeElement?.closest("[popover]");
    if (isAbove === keepsEscape) return;
    keepsEscape = isAbove;
    clearTimeout(timer);
    if (isAbove) keyboard.lock(["Escape"]).catch(() => {});
    // The Escape that has just closed that is not over yet.
    else timer = setTimeout(() => keyboard.unlock(), longestPressMs);
  };
  addEventListener("focusin", shareEscape);
  document.addEventListener("fullscreenchange", shareEscape);

  // Chromium puts such a page above everything but popovers.
  const arrange = () => {
    if (!filling && raised.length === 0) return;
    const lowest = filling ? layerOf(filling) : Number.POSITIVE_INFINITY;
    const above = Array.from(document.querySelectorAll<HTMLElement>("controlledframe"))
      .filter((frame) => layerOf(frame) > lowest && frame.style.visibility !== "hidden")
      .sort((one, other) => layerOf(one) - layerOf(other));
    if (above.length === raised.length && above.every((frame, i) => frame === raised[i])) return;
    for (const frame of raised) frame.removeAttribute("popover");
    for (const frame of above) {
      frame.popover = "manual";
      frame.showPopover();
    }
    raised = above;
    shareEscape();
  };

  const fullScreen: FullScreen = {
    async whenFilled() {
      const end = performance.now() + longestFillMs;
      // No event tells of it.
      while (!document.fullscreenElement && performance.now() < end) {
        await new Promise((resolve) => setTimeout(resolve, 10));
      }
    },
    arrange,
    shareEscape,
    isFilledBy: (frame) => frame === filling,
    async enter(frame) {
      filling = frame;
      // Otherwise that page would still take the clicks and keys of what lies above it.
      await document.documentElement.requestFullscreen();
      arrange();
    },
    async leave() {
      filling = null;
      arrange();
      // One after the other: the host page's own, and that of the frame.
      while (document.fullscreenElement) await document.exitFullscreen();
    },
  };
  Object.assign(globalThis, { fullScreen });
}
