import { Slot } from "radix-ui/slot";
import {
  type PointerEvent,
  type ReactNode,
  use,
  useEffect,
  useEffectEvent,
  useId,
  useRef,
  useState,
} from "react";
import styled from "styled-components";
import type { TooltipTrigger } from "#shared/runtime/ground/overlay/tooltip-intent-guard.ts";
import type { PanelAlign, PanelSide } from "#shared/types/overlay.ts";
import { onDemand } from "../on-demand.tsx";
import { useOverlayClient } from "../overlay/inside-panel.ts";
import { TurnsContext } from "./tooltip-group.tsx";

// What places a floating part is larger than all views of a first visit together.
const TooltipSurface = onDemand(
  async () => (await import("./tooltip-surface.tsx")).TooltipSurface,
  () => true,
);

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

const FollowedTrigger = styled.span`
  position: relative;
  display: inline-block;
  min-width: 0;
  overflow: hidden;
`;

export function Tooltip({
  content,
  children,
  shortcut,
  side = "top",
  align = "center",
  delayDuration = 200,
  followCursor = false,
  size = "sm",
  sideOffset = 6,
  open,
  onOpenChange,
}: TooltipProps) {
  const [isAskedFor, setIsAskedFor] = useState(false);
  const [cursorAlign, setCursorAlign] = useState<PanelAlign>("center");
  const trigger = useRef<HTMLElement>(null);
  const delay = useRef<number>(undefined);
  /** A visit of the pointer opens it once: after a click it stays closed. */
  const hasPointerAsked = useRef(false);
  const id = useId();
  const intent = useTooltipIntent();
  const turns = use(TurnsContext);
  const isOpen = open ?? isAskedFor;

  const changeOpen = (next: boolean) => {
    clearTimeout(delay.current);
    if (next === isOpen || (next && !intent.mayOpen(trigger.current))) return;
    setIsAskedFor(next);
    onOpenChange?.(next);
  };
  const close = () => changeOpen(false);
  const giveWay = useEffectEvent(close);
  useEffect(() => (isOpen ? turns.take(() => giveWay()) : undefined), [isOpen, turns]);
  useEffect(() => () => clearTimeout(delay.current), []);

  return (
    <>
      <Slot
        ref={trigger}
        aria-describedby={isOpen ? id : undefined}
        onPointerEnter={() => intent.capture("pointer")}
        // Not on entering: what scrolls under a resting pointer asks for nothing.
        onPointerMove={({ pointerType }) => {
          if (pointerType === "touch" || hasPointerAsked.current) return;
          hasPointerAsked.current = true;
          if (turns.skipsDelay) changeOpen(true);
          else delay.current = window.setTimeout(() => changeOpen(true), delayDuration);
        }}
        onPointerLeave={() => {
          hasPointerAsked.current = false;
          intent.release();
          close();
        }}
        onFocus={({ target }) => {
          intent.capture("focus");
          if (target.matches(":focus-visible")) changeOpen(true);
        }}
        onBlur={close}
        onPointerDown={close}
        onClick={close}
        onContextMenu={intent.suppress}
      >
        {followCursor ? (
          <FollowedTrigger onPointerMove={(event) => setCursorAlign(alignToPointer(event))}>
            {children}
          </FollowedTrigger>
        ) : (
          children
        )}
      </Slot>
      {isOpen && (
        <TooltipSurface
          id={id}
          trigger={trigger}
          shortcut={shortcut}
          size={size}
          side={followCursor ? "top" : side}
          align={followCursor ? cursorAlign : align}
          sideOffset={followCursor ? 10 : sideOffset}
          onDismiss={close}
        >
          {content}
        </TooltipSurface>
      )}
    </>
  );
}

/**
 * Remembers when the pointer or the focus came to a trigger, so that no tooltip opens after the user
 * has gone on to a menu, a dialog or another window.
 */
function useTooltipIntent() {
  const client = useOverlayClient();
  const intent = useRef<{ trigger: TooltipTrigger; epoch: number }>(null);
  return {
    capture(trigger: TooltipTrigger) {
      if (client) intent.current = { trigger, epoch: client.captureTooltipIntent() };
    },
    release: () => client?.releaseTooltipPointerBlock(),
    suppress: () => client?.suppressTooltipOpens(),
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
