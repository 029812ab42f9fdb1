/*
 * Renders the floating part of a tooltip through a portal and places it against an element that
 * stays where it is in the page. Popper measures that element through the trigger ref, while the
 * dismissable layer and a scroll listener both report to onDismiss. The component holds no open
 * state: its owner must unmount it in answer to onDismiss.
 */
import { DismissableLayer, Popper } from "radix-ui/internal";
import { Portal } from "radix-ui/portal";
import { type ReactNode, useEffect } from "react";
import styled from "styled-components";
import type { PanelAlign, PanelSide } from "#shared/types/overlay.ts";
import { usePortalContainer } from "../overlay/inside-panel.ts";
import { smoothCorners } from "../tokens/corners.ts";
import { glassIn, glassSurface } from "../tokens/surfaces.ts";
import { ShortcutHint } from "./shortcut-hint.tsx";

/**
 * Takes no pointer events, so a tooltip that covers other controls doesn't block them. The
 * data-size attribute picks the width limit and the padding.
 */
const Surface = styled(Popper.Content)`
  ${glassSurface}
  z-index: 9999;
  display: flex;
  align-items: center;
  gap: 8px;
  width: fit-content;
  border: 1px solid var(--border);
  color: var(--text-primary);
  font-size: 12px;
  line-height: 1.3;
  white-space: pre-wrap;
  overflow-wrap: anywhere;
  pointer-events: none;
  transform-origin: var(--radix-popper-transform-origin);
  animation: ${glassIn} 120ms ease-out;
  ${smoothCorners("8px")}

  &[data-size="sm"] {
    max-width: 360px;
    padding: 4px 8px;
  }

  &[data-size="lg"] {
    max-width: 300px;
    padding: 8px 12px;
  }
`;

interface TooltipSurfaceProps {
  /**
   * Reaches the surface through the spread props; Tooltip names the same id in the trigger's
   * aria-describedby.
   */
  id: string;
  trigger: { current: HTMLElement | null };
  children: ReactNode;
  shortcut?: string;
  side: PanelSide;
  align: PanelAlign;
  sideOffset: number;
  size: "sm" | "lg";
  onDismiss(): void;
}

/** An open tooltip. Escape, a press anywhere, and a scroll that moves its trigger dismiss it. */
export function TooltipSurface({
  trigger,
  children,
  shortcut,
  size,
  onDismiss,
  ...props
}: TooltipSurfaceProps) {
  const container = usePortalContainer();
  useEffect(() => {
    // Scrolling an ancestor of the trigger, or the document itself, would leave the tooltip
    // behind. A list elsewhere doesn't contain the trigger, so its scrolling is ignored.
    const onScroll = ({ target }: Event) => {
      if (target instanceof Node && target.contains(trigger.current)) onDismiss();
    };
    // Scroll events of elements don't bubble, so the window sees them only in the capture phase.
    // The removal must name the same phase to find the listener.
    window.addEventListener("scroll", onScroll, { capture: true });
    return () => window.removeEventListener("scroll", onScroll, { capture: true });
  }, [trigger, onDismiss]);

  // Preventing the default of an outside focus keeps the layer open when focus moves, as it does
  // when the trigger itself is focused.
  return (
    <Popper.Root>
      <Popper.Anchor virtualRef={trigger} />
      <Portal asChild container={container}>
        <DismissableLayer.Root
          asChild
          onFocusOutside={(event) => event.preventDefault()}
          onDismiss={onDismiss}
        >
          <Surface role="tooltip" data-size={size} collisionPadding={8} {...props}>
            <span>{children}</span>
            {shortcut && <ShortcutHint combo={shortcut} />}
          </Surface>
        </DismissableLayer.Root>
      </Portal>
    </Popper.Root>
  );
}
