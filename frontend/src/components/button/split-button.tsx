/*
 * Joins two buttons of one variant into a single control: the left one acts at once, and the right
 * one opens a menu whose chosen id goes to `onSelect`. Inline styles take away the corners and
 * borders where the two meet, and a divider inside the right one marks the seam. While the control
 * is disabled or loading, both halves and the menu's items are disabled, but only the left half
 * shows the spinner.
 */
import { t } from "@lingui/core/macro";
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import type { ReactNode, Ref } from "react";
import styled from "styled-components";
import { DropdownMenuTrigger } from "../menu/native-menu-triggers.tsx";
import { buttonsByVariant } from "./button.tsx";
import type { ButtonSize, ButtonVariant } from "./button-style.ts";

const Halves = styled.span`
  display: inline-flex;
`;

const Divider = styled.span`
  align-self: stretch;
  width: 1px;
  background: color-mix(in srgb, currentColor 14%, transparent);
`;

const mainStyle = {
  paddingRight: 6,
  borderRightWidth: 0,
  borderTopRightRadius: 0,
  borderBottomRightRadius: 0,
};

/**
 * `stretch` makes the button's inner content as high as the button; without it the divider would
 * be only as high as the caret beside it. `Caret` brings back 5px at each side in place of the
 * padding.
 */
const caretStyle = {
  alignItems: "stretch",
  gap: 0,
  padding: 0,
  borderLeftWidth: 0,
  borderTopLeftRadius: 0,
  borderBottomLeftRadius: 0,
};

const Caret = styled.span`
  display: flex;
  align-items: center;
  padding: 0 5px;
`;

interface SplitButtonProps {
  children: ReactNode;
  onClick?: () => void;
  items: readonly { id: string; label: string; enabled?: boolean }[];
  /** Gets the id of the chosen item. */
  onSelect: (id: string) => void;
  $variant?: ButtonVariant;
  $size?: ButtonSize;
  disabled?: boolean;
  loading?: boolean;
  /** The name of the button that opens the menu. */
  menuLabel?: string;
  /**
   * Reaches the main half, not the one that opens the menu.
   */
  ref?: Ref<HTMLButtonElement>;
}

/** A button with a menu of further actions beside it. */
export function SplitButton({
  children,
  onClick,
  items,
  onSelect,
  $variant = "default",
  $size = "md",
  disabled = false,
  loading = false,
  menuLabel = t`More actions`,
  ref,
}: SplitButtonProps) {
  const Half = buttonsByVariant[$variant];
  const isDisabled = disabled || loading;
  // An item that leaves out `enabled` can be chosen; only an explicit false, or a disabled
  // control, turns it off.
  const menuItems = items.map(({ id, label, enabled }) => ({
    type: "item" as const,
    id,
    label,
    enabled: enabled !== false && !isDisabled,
  }));
  return (
    <Halves>
      <Half
        ref={ref}
        $size={$size}
        disabled={disabled}
        loading={loading}
        onClick={onClick}
        style={mainStyle}
      >
        {children}
      </Half>
      <DropdownMenuTrigger items={menuItems} onSelect={onSelect} align="end">
        <Half
          $size={$size}
          disabled={isDisabled}
          aria-label={menuLabel}
          onClick={(event) => event.stopPropagation()}
          style={caretStyle}
        >
          <Divider />
          <Caret>
            <CaretDownIcon weight="bold" size={$size === "sm" ? 10 : 12} />
          </Caret>
        </Half>
      </DropdownMenuTrigger>
    </Halves>
  );
}
