/*
 * Places a panel's content in a popover beside an invisible box that stands for the trigger. The
 * popover is always told to be open, so it doesn't close by itself: a request to close goes to the
 * open panels, which own that decision. The spec can switch off single causes of closing.
 */
import { useRef } from "react";
import type { PopoverPanel } from "#shared/types/overlay.ts";
import { FocusKeeper } from "../../components/overlay/focus-keeper.ts";
import {
  AnchoredPopover,
  AnchoredPopoverAnchor,
  BarePopoverContent,
  PopoverContent,
} from "../../components/popover/anchored-popover.tsx";
import { panelFrameAttribute } from "../escape-key.ts";
import { AnchorBox } from "./anchor-box.tsx";
import { contentCallbacks, type FrameProps } from "./frame-props.ts";
import { useReturnFocusToPanel } from "./return-focus.ts";

/** A panel beside its trigger that may hold any controls. */
export function PopoverPanelFrame({ spec, panels, Content }: FrameProps<PopoverPanel>) {
  const callbacks = contentCallbacks(spec, panels);
  const returnFocus = useReturnFocusToPanel();
  // Shared by the surface, which fills it, and the focus keeper, which needs the same element.
  const panel = useRef<HTMLDivElement>(null);

  // Only an explicit false gives the bare surface; a spec that says nothing gets the usual one.
  const Surface = spec.shellChrome === false ? BarePopoverContent : PopoverContent;
  return (
    <AnchoredPopover open onOpenChange={callbacks.onDismiss}>
      <AnchoredPopoverAnchor asChild>
        <AnchorBox anchor={spec.anchor} panels={panels} />
      </AnchoredPopoverAnchor>
      <Surface
        ref={panel}
        {...{ [panelFrameAttribute]: "" }}
        aria-label={spec.label}
        side={spec.side ?? "bottom"}
        align={spec.align ?? "start"}
        sideOffset={spec.sideOffset ?? 6}
        alignOffset={spec.alignOffset ?? 0}
        collisionPadding={8}
        // An opener that has made room for it knows its place.
        avoidCollisions={!spec.hostBounds}
        style={spec.matchAnchorWidth ? exactWidth(spec.anchor.width) : undefined}
        onOpenAutoFocus={(event) => {
          // Preventing the event stops the popover from moving the focus into itself.
          if (spec.focusOnOpen === false) event.preventDefault();
        }}
        onCloseAutoFocus={returnFocus}
        onPointerDownOutside={(event) => {
          // A prevented press doesn't close the popover, and the panels aren't told of it.
          if (spec.dismissOnInteractOutside === false) event.preventDefault();
          else panels.tellPressBeside(event);
        }}
        onFocusOutside={(event) => {
          // Separate from presses, since focus can also leave by keyboard or by code.
          if (spec.dismissOnFocusOutside === false) event.preventDefault();
        }}
      >
        <FocusKeeper panel={panel} />
        <Content
          {...spec.contentProps}
          {...callbacks}
          onSelect={() => panels.dismiss(spec.id, "select")}
        />
      </Surface>
    </AnchoredPopover>
  );
}

/**
 * All three are set so that limits in the surface's own styles can't alter the width: an anchor of
 * 240 gives exactly 240.
 */
function exactWidth(width: number) {
  return { width, minWidth: width, maxWidth: width };
}
