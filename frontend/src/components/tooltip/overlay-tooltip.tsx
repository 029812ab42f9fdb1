import { Slot } from "radix-ui/slot";
import {
  isValidElement,
  type MouseEvent,
  type ReactNode,
  type RefObject,
  type SyntheticEvent,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
} from "react";
import type { TooltipTrigger } from "#shared/runtime/ground/overlay/tooltip-intent-guard.ts";
import type { PanelAlign, PanelContentKey, PanelSide } from "#shared/types/overlay.ts";
import { inTurn } from "../menu/event-handlers.ts";
import { useOverlayClient } from "../overlay/inside-panel.ts";
import { roundedRect } from "../overlay/rounded-rect.ts";
import { useOwnPanel } from "../overlay/use-own-panel.ts";

interface TooltipContent {
  text: string;
  shortcut?: string;
  contentProps?: Record<string, unknown>;
}

/** A panel cannot change these while it is open. */
interface TooltipPlacement {
  contentKey?: PanelContentKey;
  side?: PanelSide;
  align?: PanelAlign;
  sideOffset?: number;
}

export interface OverlayTooltipProps extends TooltipContent, TooltipPlacement {
  delayMs?: number;
  disabled?: boolean;
  /** Given, it alone says whether the tooltip shows. */
  open?: boolean;
  onOpenChange?(open: boolean): void;
  onContextMenu?(event: MouseEvent): void;
  /** One element, which takes the handlers of the pointer and the focus. */
  children: ReactNode;
}

/**
 * The tooltip of the window's bars and sidebar. It is a panel, and so lies above a native view next
 * to its control. Everywhere else `Tooltip` will do.
 */
export function OverlayTooltip({
  text,
  shortcut,
  contentKey,
  contentProps,
  side = "top",
  align = "center",
  sideOffset,
  delayMs = 200,
  disabled = false,
  open,
  onOpenChange,
  onContextMenu,
  children,
}: OverlayTooltipProps) {
  const client = useOverlayClient();
  const [isAskedFor, setIsAskedFor] = useState(false);
  const trigger = useRef<HTMLElement>(null);
  const delay = useRef<number>(undefined);
  const hasPointerAsked = useRef(false);
  const isOpen = open ?? isAskedFor;

  const changeOpen = (next: boolean) => {
    setIsAskedFor(next);
    onOpenChange?.(next);
  };
  const cancel = () => {
    clearTimeout(delay.current);
    delay.current = undefined;
  };
  const close = () => {
    cancel();
    if (isOpen) changeOpen(false);
  };
  const schedule = (cause: TooltipTrigger, { currentTarget }: SyntheticEvent<HTMLElement>) => {
    if (disabled || !client || isOpen || delay.current !== undefined) return;
    // A menu in between hands on the handlers, but no reference.
    trigger.current = currentTarget;
    const intent = client.captureTooltipIntent();
    delay.current = window.setTimeout(() => {
      delay.current = undefined;
      if (client.canOpenTooltip(cause, intent, currentTarget)) changeOpen(true);
    }, delayMs);
  };

  const onDisabled = useEffectEvent(close);
  useEffect(() => (disabled ? onDisabled() : undefined), [disabled]);
  useEffect(() => () => clearTimeout(delay.current), []);

  if (!isValidElement(children)) return null;
  const placement = { contentKey, side, align, sideOffset };
  return (
    <>
      <Slot
        ref={trigger}
        // Not on entering: what comes under a resting pointer asks for nothing.
        onPointerMove={inTurn((event) => {
          if (hasPointerAsked.current) return;
          hasPointerAsked.current = true;
          schedule("pointer", event);
        })}
        onPointerLeave={inTurn(() => {
          hasPointerAsked.current = false;
          client?.releaseTooltipPointerBlock();
        }, close)}
        onFocus={inTurn((event) => {
          // The focus that comes back from a closed menu asks for no tooltip.
          if (event.target.matches(":focus-visible")) schedule("focus", event);
        })}
        onBlur={inTurn(close)}
        onContextMenu={inTurn(() => client?.suppressTooltipOpens(), close, onContextMenu)}
      >
        {children}
      </Slot>
      {isOpen && !disabled && (
        <TooltipPanel
          key={JSON.stringify(placement)}
          trigger={trigger}
          content={{ text, shortcut, contentProps }}
          placement={placement}
          onClose={close}
        />
      )}
    </>
  );
}

interface TooltipPanelProps {
  trigger: RefObject<HTMLElement | null>;
  content: TooltipContent;
  placement: TooltipPlacement;
  onClose(): void;
}

function TooltipPanel({ trigger, content, placement, onClose }: TooltipPanelProps) {
  const measure = () => trigger.current && { anchor: roundedRect(trigger.current) };
  useOwnPanel({
    open: true,
    kind: "tooltip",
    describe(id) {
      const measured = measure();
      return measured && { id, kind: "tooltip", ...content, ...placement, ...measured };
    },
    liveFields: content,
    measure,
    onClose,
  });
  return null;
}
