import { compareStructural } from "mobx";
import { Slot } from "radix-ui";
import {
  type ComponentProps,
  isValidElement,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
} from "react";
import { makePanelId } from "#shared/runtime/overlay/panel-id.ts";
import type {
  OverlayEvent,
  PanelAction,
  PanelContentKey,
  PopoverPanel,
} from "#shared/types/overlay.ts";
import { DismissGuard } from "../overlay/dismiss-guard.ts";
import { useOverlayClient } from "../overlay/inside-panel.ts";
import { roundedRect } from "../overlay/rounded-rect.ts";

type PopoverFields = Omit<PopoverPanel, "id" | "kind" | "anchor" | "hostBounds" | "contentKey">;
type AnchorProps = Omit<ComponentProps<typeof Slot.Root>, "children" | keyof PopoverFields>;

interface OverlayPopoverTriggerProps extends PopoverFields, AnchorProps {
  open: boolean;
  onOpenChange(open: boolean): void;
  contentKey: PanelContentKey;
  onAction?(action: PanelAction): void;
  /** One element, which the popover hangs from. */
  children: ReactNode;
}

/** Makes its one child the button of a popover that is drawn above everything. */
export function OverlayPopoverTrigger({
  open,
  onOpenChange,
  contentKey,
  contentProps,
  onAction,
  side = "bottom",
  align = "start",
  sideOffset,
  alignOffset,
  shellChrome,
  focusOnOpen,
  matchAnchorWidth,
  dismissOnInteractOutside,
  dismissOnFocusOutside,
  children,
  ...rest
}: OverlayPopoverTriggerProps) {
  const client = useOverlayClient();
  const anchor = useRef<HTMLElement>(null);
  const panelId = useRef<string | null>(null);
  const sentProps = useRef(contentProps);
  const [dismissals] = useState(() => new DismissGuard());

  const openPanel = useEffectEvent((id: string) => {
    if (!anchor.current) return;
    panelId.current = id;
    sentProps.current = contentProps;
    void client?.openPanel({
      id,
      kind: "popover",
      contentKey,
      contentProps,
      anchor: roundedRect(anchor.current),
      side,
      align,
      sideOffset,
      alignOffset,
      shellChrome,
      focusOnOpen,
      matchAnchorWidth,
      dismissOnInteractOutside,
      dismissOnFocusOutside,
    });
  });
  const onEvent = useEffectEvent((event: OverlayEvent) => {
    if (!("panelId" in event) || event.panelId !== panelId.current) return;
    if (event.type === "panel:action") onAction?.(event.action);
    if (event.type !== "panel:close") return;
    if (event.reason === "dismiss") dismissals.noteDismissed();
    panelId.current = null;
    onOpenChange(false);
  });

  useEffect(() => {
    if (!client || !open) return;
    const stopListening = client.onEvent((event) => onEvent(event));
    openPanel(makePanelId("popover"));
    return () => {
      stopListening();
      if (panelId.current) void client.closePanel(panelId.current);
      panelId.current = null;
    };
  }, [client, open]);

  useEffect(() => {
    if (!panelId.current || compareStructural(sentProps.current, contentProps)) return;
    sentProps.current = contentProps;
    void client?.updatePanel({ id: panelId.current, kind: "popover", contentProps });
  });

  if (!isValidElement(children)) return null;
  return (
    <Slot.Root
      ref={anchor}
      aria-haspopup="dialog"
      aria-expanded={open}
      onPointerDown={() => dismissals.notePress()}
      onClick={(event) => {
        if (event.defaultPrevented || (!open && dismissals.ignores(event))) return;
        onOpenChange(!open);
      }}
    >
      <Slot.Root {...rest}>{children}</Slot.Root>
    </Slot.Root>
  );
}
