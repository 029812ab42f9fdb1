/*
 * Draws the shared parts from which the chips and their panels are built. ChipFrame takes its
 * pressed look from the aria-expanded attribute of its first child, so a ChipButton that opens a
 * panel has to be the frame's direct first child. ChipPanel reuses the same button in its header,
 * where a click closes the panel. Nothing here holds open state: the caller decides whether a
 * panel is mounted, and passes the handlers that change it.
 */
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import type { ComponentProps, ReactNode } from "react";
import styled from "styled-components";
import { ExpandingBubble } from "../../components/card/expanding-bubble.tsx";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { fadeIn } from "../../components/tokens/fade-in.ts";
import { oneLine } from "../../components/tokens/one-line.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";

/** Holds a `ChipButton`, and after it what else can be pressed. */
export const ChipFrame = styled.div`
  display: inline-flex;
  align-items: center;
  gap: ${spacing.lg}px;
  min-width: 0;
  max-width: 100%;
  height: 32px;
  padding: 0 ${spacing.md}px;
  border: 0.5px solid var(--border);
  background: var(--bg-elevated);
  color: var(--text-secondary);
  pointer-events: auto;
  transition: border-color 0.15s, color 0.15s;
  animation: ${fadeIn} 200ms;
  ${smoothCorners("16px")}

  &:hover {
    border-color: var(--border-strong);
    color: var(--accent);
  }

  &:has(> :first-child[aria-expanded="true"]) {
    border-color: var(--border-visible);
    background: var(--bg-primary);
    color: var(--accent);
  }
`;

/**
 * The zero minimum width lets a long label shrink and be cut, and stretching makes the full height
 * of the frame clickable.
 */
const Pressable = styled.button`
  display: flex;
  flex: auto;
  align-items: center;
  align-self: stretch;
  gap: ${spacing.field}px;
  min-width: 0;
  padding-right: ${spacing.xs}px;
  border: 0;
  outline: none;
  background: none;
  color: inherit;
  font-size: ${fontSizes.body}px;
  font-weight: 500;

  &:is(:hover, :focus-visible) {
    color: var(--accent);
  }
`;

const IconSlot = styled.span`
  display: grid;
  flex: none;
  place-content: center;
  width: 16px;
  height: 16px;
`;

const Label = styled.span`
  ${oneLine}
`;

interface ChipButtonProps extends ComponentProps<"button"> {
  icon: ReactNode;
  label: string;
}

/** Its children follow the label. */
export function ChipButton({ icon, label, children, ...rest }: ChipButtonProps) {
  // The rest is spread after the type, so aria-expanded and onClick reach the real button, and a
  // caller could override the type. With type button it submits no form.
  return (
    <Pressable type="button" {...rest}>
      <IconSlot>{icon}</IconSlot>
      <Label>{label}</Label>
      {children}
    </Pressable>
  );
}

/** A line of its own in the stack, after all chips. */
const PanelPlace = styled.div`
  order: 1;
  width: 100%;
`;

/**
 * The button doesn't shrink, so controls that lack room wrap to a second line before the label is
 * cut; only at the full width does the label give way.
 */
const Header = styled.div`
  display: flex;
  flex: none;
  flex-wrap: wrap;
  align-items: center;
  gap: 0 ${spacing.field}px;
  padding: 0 ${spacing.lg}px;
  color: var(--text-secondary);

  > button {
    flex-shrink: 0;
    min-height: 36px;
    max-width: 100%;
  }
`;

/** Below the label where they don't fit beside it. */
const Controls = styled.div`
  display: flex;
  align-items: center;
  gap: ${spacing.field}px;
  min-height: 36px;
  margin-left: auto;
`;

/**
 * Long content scrolls within the smaller limit: a window 800px high gives 280px, one of 1200px
 * gives 360px.
 */
const Body = styled.div`
  max-height: min(360px, 35vh);
  overflow-y: auto;
  border-top: 1px solid var(--border);
`;

interface ChipPanelProps {
  label: string;
  /** Follows the label. */
  detail?: ReactNode;
  controls?: ReactNode;
  onClose(): void;
  children: ReactNode;
}

/** What an open chip shows above the row of chips. */
export function ChipPanel({ label, detail, controls, onClose, children }: ChipPanelProps) {
  return (
    <PanelPlace role="region" aria-label={label}>
      <ExpandingBubble open>
        <Header>
          <ChipButton
            icon={<CaretDownIcon size={10} weight="bold" />}
            label={label}
            onClick={onClose}
          >
            {detail}
          </ChipButton>
          {controls && <Controls>{controls}</Controls>}
        </Header>
        <Body>{children}</Body>
      </ExpandingBubble>
    </PanelPlace>
  );
}
