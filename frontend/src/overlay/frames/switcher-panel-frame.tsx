/*
 * Draws a panel's content in a centred card that takes the focus on mount, while a window listener
 * hears which keys are let go. Letting go of one of the content's releaseKeys makes the frame
 * itself act: it selects the focused tab, or closes when none is focused.
 */
import { useEffect, useEffectEvent, useRef } from "react";
import styled, { keyframes } from "styled-components";
import type { SwitcherPanel } from "#shared/types/overlay.ts";
import { raised } from "../../components/tokens/colors.ts";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { contentCallbacks, type FrameProps } from "./frame-props.ts";

const scaleIn = keyframes`
  from { opacity: 0; transform: scale(0.98); }
`;

const Layer = styled.div`
  position: fixed;
  inset: 0;
  display: grid;
  place-items: center;
  padding: 48px;
  pointer-events: none;
`;

const Card = styled.div`
  width: 100%;
  outline: none;
  overflow: hidden;
  border: 1px solid var(--border-strong);
  background: ${raised("--popover-bg")};
  box-shadow: 0 10px 40px var(--scrim);
  pointer-events: auto;
  ${smoothCorners("14px")}

  @media (prefers-reduced-motion: no-preference) {
    animation: ${scaleIn} 0.12s ease-out;
  }
`;

/** A card that stays while keys are held; letting go of them chooses. */
export function SwitcherPanelFrame({ spec, panels, Content }: FrameProps<SwitcherPanel>) {
  const card = useRef<HTMLDivElement>(null);
  const callbacks = contentCallbacks(spec, panels);

  // Sees the spec of the latest render, so the listener added once on mount still selects the tab
  // that is focused at the moment of release.
  const onKeyUp = useEffectEvent(({ key }: KeyboardEvent) => {
    const { releaseKeys, focusedTabId } = spec.contentProps ?? {};
    // Only the released key is lowercased: "Meta" matches an entry "meta", but an entry "Meta"
    // would match nothing. Without an array, no release acts.
    if (!Array.isArray(releaseKeys) || !releaseKeys.includes(key.toLowerCase())) return;
    callbacks.onAction(focusedTabId ? { type: "select", tabId: focusedTabId } : { type: "close" });
  });

  useEffect(() => {
    card.current?.focus({ preventScroll: true });
    const listener = (event: KeyboardEvent) => onKeyUp(event);
    window.addEventListener("keyup", listener, { capture: true });
    return () => window.removeEventListener("keyup", listener, { capture: true });
  }, []);

  return (
    <Layer data-overlay-chrome="" style={{ zIndex: spec.zIndex ?? 1200 }}>
      <Card ref={card} tabIndex={-1} style={{ maxWidth: spec.maxWidth ?? 1044 }}>
        <Content {...spec.contentProps} {...callbacks} />
      </Card>
    </Layer>
  );
}
