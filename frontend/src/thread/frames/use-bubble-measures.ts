import { useLayoutEffect, useRef, useState } from "react";
import { isTruncated, userBubbleInsetBesideStop } from "../../transcript/index.ts";

export type StopPlacement = "center" | "bottom";

const lineHeightPx = 26;

export function resolveStopPlacement(textHeight: number): StopPlacement {
  return textHeight > 0 && textHeight <= lineHeightPx + 1 ? "center" : "bottom";
}

interface BubbleFacts {
  content: string;
  hasFiles: boolean;
  showStop: boolean;
  hasMatch: boolean;
}

/** Whether a bubble cuts its content off, and where its stop button fits. */
export function useBubbleMeasures({ content, hasFiles, showStop, hasMatch }: BubbleFacts) {
  const bubble = useRef<HTMLDivElement>(null);
  const text = useRef<HTMLDivElement>(null);
  const [isCut, setCut] = useState(false);
  const [placement, setPlacement] = useState<StopPlacement>("bottom");
  const mayCenter = showStop && !hasFiles && content !== "";

  useLayoutEffect(() => {
    const [box, words] = [bubble.current, text.current];
    if (!box || !words) return;
    // An observer also reports the first size, and makes no layout of its own for that.
    const sizes = new ResizeObserver(() => {
      setCut(isTruncated(box));
      if (mayCenter) setPlacement(resolveStopPlacement(heightBesideStop(box, words)));
    });
    sizes.observe(words);
    // The cap follows the pane.
    sizes.observe(box);
    return () => sizes.disconnect();
  }, [mayCenter]);

  // A match that was cut off has been scrolled to. A new bubble is left alone: each would force a layout.
  useLayoutEffect(() => {
    const box = bubble.current;
    if (!hasMatch) return;
    return () => box?.scrollTo({ top: 0 });
  }, [hasMatch]);

  return { bubble, text, isTruncated: isCut, stopPlacement: mayCenter ? placement : "bottom" };
}

/** Measured as it stands, a line that wraps only beside the button would move that to and fro. */
function heightBesideStop(bubble: HTMLElement, text: HTMLElement): number {
  bubble.style.paddingRight = `${userBubbleInsetBesideStop}px`;
  const height = text.offsetHeight;
  bubble.style.paddingRight = "";
  return height;
}
