import { Slot } from "radix-ui";
import { type ComponentProps, isValidElement, type ReactNode, useRef, useState } from "react";
import type { PanelAction, PanelContentKey, PopoverPanel } from "#shared/types/overlay.ts";
import { DismissGuard } from "../overlay/dismiss-guard.ts";
import { roundedRect } from "../overlay/rounded-rect.ts";
import { useOwnPanel } from "../overlay/use-own-panel.ts";
import { isPressedByKey } from "../pressed-by-key.ts";
import { buttonName } from "./button-name.ts";

type PopoverFields = Omit<
  PopoverPanel,
  "id" | "kind" | "label" | "anchor" | "hostBounds" | "contentKey" | "focusOnOpen"
>;
type AnchorProps = Omit<ComponentProps<typeof Slot.Root>, "children" | keyof PopoverFields>;

interface OverlayPopoverTriggerProps extends PopoverFields, AnchorProps {
  /** "by-key": the pointer leaves the keyboard where it is, and who has pressed a key goes on in the popover. */
  focusOnOpen?: boolean | "by-key";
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
  const anchor = useRef<HTMLElement>(null);
  const isByKey = useRef(false);
  const [dismissals] = useState(() => new DismissGuard());

  useOwnPanel({
    open,
    anchor,
    kind: "popover",
    describe: (id) =>
      anchor.current && {
        id,
        kind: "popover",
        label: buttonName(anchor.current),
        contentKey,
        contentProps,
        anchor: roundedRect(anchor.current),
        side,
        align,
        sideOffset,
        alignOffset,
        shellChrome,
        focusOnOpen: focusOnOpen === "by-key" ? isByKey.current : focusOnOpen,
        matchAnchorWidth,
        dismissOnInteractOutside,
        dismissOnFocusOutside,
      },
    liveFields: { contentProps },
    measure: () => anchor.current && { label: buttonName(anchor.current) },
    onAction,
    onClose(reason) {
      if (reason === "dismiss") dismissals.noteDismissed();
      onOpenChange(false);
    },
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
        isByKey.current = isPressedByKey(event);
        onOpenChange(!open);
      }}
    >
      <Slot.Root {...rest}>{children}</Slot.Root>
    </Slot.Root>
  );
}
