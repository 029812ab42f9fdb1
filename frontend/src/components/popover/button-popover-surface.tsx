import { type ComponentProps, type Ref, type RefObject, useLayoutEffect } from "react";
import {
  AnchoredPopover,
  AnchoredPopoverPortal,
  AnchoredPopoverTrigger,
  PopoverContent,
} from "./anchored-popover.tsx";
import { buttonName } from "./button-name.ts";
import type { ButtonPopoverState } from "./button-popover.tsx";

interface ButtonPopoverSurfaceProps extends ComponentProps<typeof PopoverContent> {
  state: ButtonPopoverState;
}

/** An open popover beside a button that stands in the page already. */
export function ButtonPopoverSurface({ state, ...props }: ButtonPopoverSurfaceProps) {
  const { open, onOpenChange, button } = state;
  return (
    <AnchoredPopover open={open} onOpenChange={onOpenChange}>
      <AnchoredPopoverTrigger asChild>
        <StandingButton button={button} />
      </AnchoredPopoverTrigger>
      <AnchoredPopoverPortal>
        <PopoverContent aria-label={buttonName(button.current)} {...props} />
      </AnchoredPopoverPortal>
    </AnchoredPopover>
  );
}

interface StandingButtonProps {
  ref?: Ref<HTMLElement>;
  button: RefObject<HTMLElement | null>;
}

/** Draws nothing. It lets go of the button only with it, since the focus returns there after the popover has gone. */
function StandingButton({ ref, button }: StandingButtonProps) {
  useLayoutEffect(() => {
    if (typeof ref === "function") ref(button.current);
  }, [ref, button]);
  return null;
}
