import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import type { ComponentProps } from "react";
import styled from "styled-components";
import { oneLine } from "../../components/tokens/one-line.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";

const Pill = styled.button<{ $color?: string; $fill?: string }>`
  display: inline-flex;
  align-items: center;
  justify-content: center;
  gap: ${spacing.field}px;
  min-width: 0;
  height: 32px;
  padding: 0 10px;
  border: none;
  border-radius: 16px;
  background: ${({ $fill }) => $fill ?? "transparent"};
  color: ${({ $color }) => $color ?? "var(--text-secondary)"};
  font-size: ${fontSizes.body}px;
  font-weight: 500;
  white-space: nowrap;
  cursor: default;
  transition: background-color 150ms ease-out, color 150ms ease-out;

  &[data-open="true"] {
    background: ${({ $fill }) => $fill ?? "var(--bg-elevated)"};
  }

  &:hover {
    background: ${({ $fill }) => $fill ?? "var(--bg-hover)"};
  }

  &:hover,
  &:focus-visible {
    color: var(--text-primary);
  }

  &:focus-visible {
    outline: 1px solid var(--border-visible);
  }

  &[data-compact="true"] {
    flex: none;
    width: 32px;
    padding: 0;
  }

  & > span {
    ${oneLine}
  }

  & > svg {
    flex: none;
  }
`;

interface ToolbarSwitcherTriggerProps extends ComponentProps<"button"> {
  open?: boolean;
  color?: string;
  fill?: string;
  /** A square that holds an icon alone. */
  compact?: boolean;
  as?: "button" | "div";
}

/** The pill by which a setting of the next message is shown and changed. A press leaves the caret in the text. */
export function ToolbarSwitcherTrigger(props: ToolbarSwitcherTriggerProps) {
  const { open, color, fill, compact, as = "button", ...rest } = props;
  return (
    <Pill
      as={as}
      type={as === "button" ? "button" : undefined}
      data-open={open}
      data-compact={compact}
      $color={color}
      $fill={fill}
      onMouseDown={(event: { preventDefault(): void }) => event.preventDefault()}
      {...rest}
    />
  );
}

export function SwitcherCaret() {
  return <CaretDownIcon weight="bold" size={10} />;
}
