import { type MouseEvent, type ReactNode, useRef } from "react";
import styled from "styled-components";
import { IconButton } from "../../components/button/icon-button.tsx";
import { filledFieldStyle } from "../../components/field/field-style.ts";
import {
  AnchoredPopover,
  AnchoredPopoverAnchor,
  AnchoredPopoverPortal,
  AnchoredPopoverTrigger,
  PopoverContent,
} from "../../components/popover/anchored-popover.tsx";
import { controlSizeStyle, spacing } from "../../components/tokens/sizes.ts";

const Box = styled.div`
  display: flex;
  align-items: center;
  gap: ${spacing.md}px;
  width: 100%;
  ${filledFieldStyle}
  ${controlSizeStyle("md")}
  padding-right: ${spacing.xs}px;

  &[data-disabled] {
    opacity: 0.6;
    pointer-events: none;
  }

  > small {
    overflow: hidden;
    color: var(--text-muted);
    font-size: 12px;
    text-overflow: ellipsis;
    white-space: nowrap;
  }

  > button {
    margin-left: auto;
  }
`;

/** The platform's own field, without the button that opens the platform's picker. */
export const PlatformInput = styled.input`
  flex: none;
  border: 0;
  outline: none;
  background: transparent;
  color: var(--text-primary);
  font: inherit;

  &::-webkit-calendar-picker-indicator {
    display: none;
  }
`;

interface PickerFieldProps {
  isOpen: boolean;
  onOpenChange(isOpen: boolean): void;
  disabled: boolean;
  /** Says what the icon's button does. */
  label: string;
  icon: ReactNode;
  /** The input, which takes its presses itself. */
  children: ReactNode;
  popover: ReactNode;
}

/** A box to type in, which opens a choice wherever else it is pressed. */
export function PickerField(props: PickerFieldProps) {
  const { disabled, onOpenChange } = props;
  const isOpen = props.isOpen && !disabled;
  const box = useRef<HTMLDivElement>(null);
  const isInBox = (target: EventTarget | null) =>
    target instanceof Node && box.current?.contains(target) === true;

  const toggle = (event: MouseEvent) => {
    if (event.target instanceof Element && event.target.closest("input, button")) return;
    // The label around the field would put the keyboard into the input.
    event.preventDefault();
    onOpenChange(!isOpen);
  };

  return (
    <AnchoredPopover open={isOpen} onOpenChange={onOpenChange}>
      <AnchoredPopoverAnchor asChild>
        <Box ref={box} data-disabled={disabled || undefined} onClick={toggle}>
          {props.children}
          <AnchoredPopoverTrigger asChild>
            <IconButton $variant="plain" aria-label={props.label} disabled={disabled}>
              {props.icon}
            </IconButton>
          </AnchoredPopoverTrigger>
        </Box>
      </AnchoredPopoverAnchor>
      <AnchoredPopoverPortal>
        <PopoverContent
          side="bottom"
          align="start"
          sideOffset={4}
          collisionPadding={8}
          data-allow-shell-tab-focus="true"
          aria-label={props.label}
          onOpenAutoFocus={focusChosen}
          onInteractOutside={(event) => isInBox(event.target) && event.preventDefault()}
        >
          {props.popover}
        </PopoverContent>
      </AnchoredPopoverPortal>
    </AnchoredPopover>
  );
}

/** Of a list or a calendar, only the entry at which the keyboard begins is a stop for Tab. */
function focusChosen(event: Event) {
  event.preventDefault();
  if (!(event.target instanceof Element)) return;
  const begin = event.target.querySelector<HTMLElement>(
    ':is([role="listbox"], [role="grid"]) [tabindex="0"]',
  );
  begin?.focus({ preventScroll: true });
}
