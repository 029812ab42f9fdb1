import { Popover } from "radix-ui";
import type { ComponentProps } from "react";
import styled from "styled-components";
import { usePortalContainer } from "../overlay/inside-panel.ts";
import { KeyLayer } from "../shortcut/key-layer.ts";
import { raised } from "../tokens/colors.ts";
import { smoothCorners } from "../tokens/corners.ts";
import { spacing } from "../tokens/sizes.ts";
import { glassIn } from "../tokens/surfaces.ts";

export const {
  Root: AnchoredPopover,
  Trigger: AnchoredPopoverTrigger,
  Anchor: AnchoredPopoverAnchor,
} = Popover;

/** Keeps a popover that is opened inside a panel in the panels' layer. */
export function AnchoredPopoverPortal(props: ComponentProps<typeof Popover.Portal>) {
  return <Popover.Portal container={usePortalContainer()} {...props} />;
}

/** A popover that paints its own surface. */
export const BarePopoverContent = styled(Popover.Content)`
  z-index: 1500;
  outline: none;
  pointer-events: auto;
`;

const Surface = styled(BarePopoverContent)`
  z-index: 2001;
  border: 1px solid var(--border-strong);
  background: ${raised("--popover-bg")};
  color: var(--text-primary);
  box-shadow: 0 10px 40px var(--scrim);
  transform-origin: var(--radix-popover-content-transform-origin);
  animation: ${glassIn} 0.14s cubic-bezier(0.16, 1, 0.3, 1);
  ${smoothCorners("var(--radius-lg)")}
`;

export function PopoverContent({ children, ...props }: ComponentProps<typeof Surface>) {
  return (
    <Surface {...props}>
      <KeyLayer />
      {children}
    </Surface>
  );
}

/** Fills a popover. Its buttons stay in sight, however low the window is. */
export const PopoverForm = styled.form`
  display: flex;
  flex-direction: column;
  max-height: var(--radix-popover-content-available-height);
`;

export const PopoverFields = styled.div`
  display: grid;
  gap: ${spacing.lg}px;
  min-height: 0;
  padding: ${spacing.lg}px ${spacing.xl}px;
  overflow: auto;
`;

export const PopoverTitle = styled.h3`
  font-size: 13px;
  font-weight: 600;
`;

export const PopoverButtons = styled.footer`
  display: flex;
  flex: none;
  align-items: center;
  justify-content: space-between;
  gap: ${spacing.lg}px;
  padding: ${spacing.lg}px ${spacing.xl}px;
  border-top: 1px solid var(--border);
`;
