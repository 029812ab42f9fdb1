/*
 * Draws a tooltip, hidden at first, and measures its box with a ResizeObserver. Each measurement
 * goes two ways: into state, from which the place is computed, and out as a panel:layout event for
 * the host. The box is shown only after two animation frames and with a width above zero. Another
 * text or shortcut hides it and runs the whole cycle again.
 */
import { observer } from "mobx-react-lite";
import { useLayoutEffect, useRef, useState } from "react";
import styled from "styled-components";
import { placeTooltip } from "#shared/runtime/ground/overlay/tooltip-geometry.ts";
import type { OverlayHostBounds, TooltipPanel } from "#shared/types/overlay.ts";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { spacing } from "../../components/tokens/sizes.ts";
import { glassSurface } from "../../components/tokens/surfaces.ts";
import { ShortcutHint } from "../../components/tooltip/shortcut-hint.tsx";
import type { OpenPanels } from "../open-panels.ts";
import type { PanelContent } from "../panel-content.ts";

const Box = styled.div`
  position: fixed;
  z-index: 2200;
  width: max-content;
  pointer-events: none;
`;

const DefaultTooltip = styled.div`
  display: flex;
  align-items: center;
  gap: ${spacing.md}px;
  max-width: 360px;
  padding: ${spacing.field}px ${spacing.md}px;
  color: var(--text-primary);
  font-size: 12px;
  line-height: 16px;
  white-space: pre-wrap;
  overflow-wrap: anywhere;
  ${glassSurface}
  ${smoothCorners("var(--radius-md)")}
`;

interface TooltipFrameProps {
  spec: TooltipPanel;
  panels: OpenPanels;
  Content: PanelContent | null;
}

/** A tooltip measures itself: its host is no larger than it, and is placed by its size. */
export const TooltipPanelFrame = observer(function TooltipPanelFrame(props: TooltipFrameProps) {
  const { spec, panels, Content } = props;
  const { id, text, shortcut } = spec;
  const box = useRef<HTMLDivElement>(null);
  const [size, setSize] = useState({ width: 0, height: 0 });
  const [isShown, setShown] = useState(false);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another text is measured anew
  useLayoutEffect(() => {
    const element = box.current;
    if (!element) return;
    const observer = new ResizeObserver(() => {
      const { width, height } = element.getBoundingClientRect();
      // Rounded up, since a host of whole pixels that was rounded down would cut the content:
      // 120.3 by 32 becomes 121 by 32.
      const measured = { width: Math.ceil(width), height: Math.ceil(height) };
      setSize(measured);
      panels.emit({ type: "panel:layout", panelId: id, ...measured });
    });
    // A new observer reports once even when nothing resizes, so another text of the same size is
    // still measured and emitted.
    observer.observe(element);

    // By then the host has taken the new size.
    setShown(false);
    // The variable holds the pending request, first the outer and then the inner one, so the
    // cleanup cancels whichever has yet to run.
    let frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(() => setShown(true));
    });
    return () => {
      observer.disconnect();
      cancelAnimationFrame(frame);
    };
  }, [panels, id, text, shortcut]);

  // Computed from 0 by 0 until the first measurement, which is why the box stays hidden while its
  // width is zero.
  const place = placeTooltip(spec, size, panels.hostBounds ?? viewportBounds());
  return (
    <Box
      ref={box}
      role="tooltip"
      style={{ ...place, visibility: isShown && size.width > 0 ? "visible" : "hidden" }}
    >
      {Content ? (
        <Content {...spec.contentProps} />
      ) : (
        <DefaultTooltip>
          {text}
          {shortcut && <ShortcutHint combo={shortcut} />}
        </DefaultTooltip>
      )}
    </Box>
  );
});

function viewportBounds(): OverlayHostBounds {
  const viewport = { x: 0, y: 0, width: innerWidth, height: innerHeight };
  return { view: viewport, window: viewport };
}
