/*
 * Holds a gate on screen from the moment it is wanted until its fade has run out. `visible` starts
 * the fade through `GateFade`, while `isMounted` lags behind it and removes the cover afterwards.
 */
import { type ReactNode, useEffect, useState } from "react";
import type { ViewSuspendSource } from "#shared/types/shell-bridge.ts";
import { sidebarRevealCheckEvent } from "../../components/resizable/boot-cover.ts";
import { useShortcutLayer } from "../../components/shortcut/use-shortcut.ts";
import { coverLayers } from "../../components/tokens/layers.ts";
import { useViewSuspension } from "../frame/use-view-suspension.ts";
import { GateFade } from "./gate-fade.tsx";

const frameMs = 16;

interface BlockingGateProps {
  visible: boolean;
  source: ViewSuspendSource;
  fadeMs: number;
  center?: boolean;
  children: ReactNode;
}

/** Covers the screen at once, takes its keys, and stays for its fade when it is no longer wanted. */
export function BlockingGate(props: BlockingGateProps) {
  const { visible, fadeMs } = props;
  const [isMounted, setMounted] = useState(visible);
  // Set while rendering, so React renders again before it paints and no frame shows the screen
  // uncovered.
  if (visible && !isMounted) setMounted(true);

  useEffect(() => {
    if (visible) return;
    const frame = requestAnimationFrame(() =>
      window.dispatchEvent(new Event(sidebarRevealCheckEvent)),
    );
    // One frame more than the fade, so that its last step is still painted: with 240 ms the cover
    // goes after 256. Becoming visible again first clears the timer.
    const timer = isMounted ? setTimeout(() => setMounted(false), fadeMs + frameMs) : undefined;
    return () => {
      cancelAnimationFrame(frame);
      clearTimeout(timer);
    };
  }, [visible, isMounted, fadeMs]);

  return isMounted && <Cover {...props} />;
}

function Cover({ source, ...layer }: BlockingGateProps) {
  // Lasts as long as the cover is mounted, so native views stay hidden through the fade, whereas
  // the key layer below ends as soon as `visible` is false.
  useViewSuspension(source);
  // Not those that open above it, whose layers come later.
  useShortcutLayer(layer.visible ? source : null, {});
  const className = layer.visible ? "boot-gate-layer is-blocking" : "boot-gate-layer";
  const shape = { interactive: true, position: "absolute", zIndex: coverLayers.gate } as const;
  return <GateFade {...layer} {...shape} className={className} />;
}
