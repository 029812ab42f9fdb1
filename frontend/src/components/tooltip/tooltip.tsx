import { Content, Portal, Provider, Root, Trigger } from "radix-ui/tooltip";
import { type PointerEvent, type ReactNode, useRef, useState } from "react";
import styled from "styled-components";
import type { TooltipTrigger } from "#shared/runtime/overlay/tooltip-intent-guard.ts";
import type { PanelAlign, PanelSide } from "#shared/types/overlay.ts";
import { useOverlayClient, usePortalContainer } from "../overlay/inside-panel.ts";
import { smoothCorners } from "../tokens/corners.ts";
import { glassIn, glassSurface } from "../tokens/surfaces.ts";
import { ShortcutHint } from "./shortcut-hint.tsx";

interface TooltipProps {
  content: ReactNode;
  /** One element, which takes a reference and the handlers of the pointer. */
  children: ReactNode;
  shortcut?: string;
  side?: PanelSide;
  align?: PanelAlign;
  delayDuration?: number;
  /** Places the tooltip above the part of a wide trigger that the pointer is over. */
  followCursor?: boolean;
  size?: "sm" | "lg";
  sideOffset?: number;
  open?: boolean;
  onOpenChange?: (open: boolean) => void;
}

const Surface = styled(Content)`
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
  transform-origin: var(--radix-tooltip-content-transform-origin);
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

const FollowedTrigger = styled.span`
  position: relative;
  display: inline-block;
  min-width: 0;
  overflow: hidden;
`;

/** Lets the tooltips of a page share their timing; each page has one at its root. */
export function TooltipGroup({ children }: { children: ReactNode }) {
  return (
    <Provider delayDuration={200} skipDelayDuration={100} disableHoverableContent>
      {children}
    </Provider>
  );
}

export function Tooltip({
  content,
  children,
  shortcut,
  side = "top",
  align = "center",
  delayDuration,
  followCursor = false,
  size = "sm",
  sideOffset = 6,
  open,
  onOpenChange,
}: TooltipProps) {
  const [isOpen, setIsOpen] = useState(false);
  const [cursorAlign, setCursorAlign] = useState<PanelAlign>("center");
  const trigger = useRef<HTMLButtonElement>(null);
  const intent = useTooltipIntent();
  const container = usePortalContainer();

  const changeOpen = (next: boolean) => {
    if (next && !intent.mayOpen(trigger.current)) return;
    setIsOpen(next);
    onOpenChange?.(next);
  };

  return (
    <Root open={open ?? isOpen} onOpenChange={changeOpen} delayDuration={delayDuration}>
      <Trigger asChild ref={trigger} {...intent.handlers}>
        {followCursor ? (
          <FollowedTrigger onPointerMove={(event) => setCursorAlign(alignToPointer(event))}>
            {children}
          </FollowedTrigger>
        ) : (
          children
        )}
      </Trigger>
      <Portal container={container}>
        <Surface
          data-size={size}
          side={followCursor ? "top" : side}
          align={followCursor ? cursorAlign : align}
          sideOffset={followCursor ? 10 : sideOffset}
          collisionPadding={8}
        >
          <span>{content}</span>
          {shortcut && <ShortcutHint combo={shortcut} />}
        </Surface>
      </Portal>
    </Root>
  );
}

/**
 * Remembers when the pointer or the focus came to a trigger, so that no tooltip opens after the user
 * has gone on to a menu, a dialog or another window.
 */
function useTooltipIntent() {
  const client = useOverlayClient();
  const intent = useRef<{ trigger: TooltipTrigger; epoch: number }>(null);
  const capture = (trigger: TooltipTrigger) => () => {
    if (client) intent.current = { trigger, epoch: client.captureTooltipIntent() };
  };
  return {
    handlers: {
      onPointerEnter: capture("pointer"),
      onFocus: capture("focus"),
      onPointerLeave: () => client?.releaseTooltipPointerBlock(),
      onContextMenu: () => client?.suppressTooltipOpens(),
    },
    mayOpen(element: Element | null): boolean {
      // The focus that comes back from a closed dialog asks for no tooltip.
      if (!element?.matches(":hover, :focus-visible")) return false;
      if (!client) return true;
      const { trigger, epoch } = intent.current ?? {};
      return !!trigger && client.canOpenTooltip(trigger, epoch ?? 0, element);
    },
  };
}

function alignToPointer({ clientX, currentTarget }: PointerEvent): PanelAlign {
  const { left, width } = currentTarget.getBoundingClientRect();
  const fraction = width > 0 ? (clientX - left) / width : 0.5;
  if (fraction < 0.33) return "start";
  return fraction > 0.67 ? "end" : "center";
}
