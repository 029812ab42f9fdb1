/*
 * Shows a question with a cancelling and a confirming button, and reports the choice through two
 * callbacks; it holds no open state, so the caller has to close it.
 */
import { t } from "@lingui/core/macro";
import styled from "styled-components";
import { DangerButton, PlainButton } from "../../components/button/button.tsx";
import { ButtonPopoverContent } from "../../components/popover/button-popover.tsx";
import { bodyLineHeight, fontSizes, spacing } from "../../components/tokens/sizes.ts";

/**
 * In a window 300px wide the bubble is at most 268px, and a long unbroken word such as a path
 * wraps instead of sticking out.
 */
const Bubble = styled(ButtonPopoverContent)`
  display: grid;
  gap: 10px;
  max-width: min(320px, 100vw - 32px);
  padding: ${spacing.lg}px;
  font-size: ${fontSizes.body}px;
  line-height: ${bodyLineHeight};
  overflow-wrap: anywhere;
`;

const Answers = styled.div`
  display: flex;
  justify-content: flex-end;
  gap: ${spacing.field}px;
`;

interface ConfirmBubbleProps {
  text: string;
  /**
   * Left out or undefined, it becomes the translated Confirm.
   */
  confirmLabel?: string;
  side: "top" | "bottom";
  onConfirm(): void;
  onCancel(): void;
}

/** A short question beside the button that it is about. It stands inside a `ButtonPopover`. */
export function ConfirmBubble(props: ConfirmBubbleProps) {
  const { text, confirmLabel = t`Confirm`, side, onConfirm, onCancel } = props;
  return (
    <Bubble aria-label={text} side={side} align="end" sideOffset={8} collisionPadding={8}>
      <p>{text}</p>
      <Answers>
        <PlainButton onClick={onCancel}>{t`Cancel`}</PlainButton>
        <DangerButton onClick={onConfirm}>{confirmLabel}</DangerButton>
      </Answers>
    </Bubble>
  );
}
