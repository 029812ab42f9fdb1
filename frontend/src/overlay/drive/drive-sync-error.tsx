/*
 * Shows the sync error with a button to copy it and, where it makes sense, one to retry. Nothing
 * is copied or retried here: both clicks go out through onAction, and the result comes back as new
 * props.
 */
import { t } from "@lingui/core/macro";
import { ArrowClockwiseIcon } from "@phosphor-icons/react/ArrowClockwise";
import { CheckIcon } from "@phosphor-icons/react/Check";
import { CopyIcon } from "@phosphor-icons/react/Copy";
import styled from "styled-components";
import { OutlineButton, PrimaryButton } from "../../components/button/button.tsx";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import type { PanelContentProps } from "../panel-content.ts";

interface DriveSyncErrorProps extends PanelContentProps {
  /**
   * Shown as it is, without translation.
   */
  message: string;
  /** Right after it was copied. */
  copied: boolean;
  /**
   * Without it the retry button is left out, not disabled.
   */
  canRetry: boolean;
}

const Body = styled.div`
  width: 260px;
  padding: ${spacing.lg}px;
  font-size: ${fontSizes.body}px;
`;

/**
 * Breaks even inside a long word, such as a path, that would otherwise stick out of the fixed
 * width.
 */
const Message = styled.p`
  margin: 0 0 ${spacing.lg}px;
  color: var(--error);
  overflow-wrap: anywhere;
`;

/**
 * Columns come into being per button: one alone fills the row, two get equal halves.
 */
const Buttons = styled.div`
  display: grid;
  grid-auto-columns: 1fr;
  grid-auto-flow: column;
  gap: ${spacing.md}px;
`;

/** Why an item of the drive could not be brought up to date. */
export function DriveSyncError(props: DriveSyncErrorProps) {
  const { message, copied, canRetry, onAction } = props;
  return (
    <Body>
      <Message>{message}</Message>
      <Buttons>
        <OutlineButton
          fullWidth
          left={copied ? <CheckIcon /> : <CopyIcon />}
          onClick={() => onAction({ type: "copy" })}
        >
          {copied ? t`Copied` : t`Copy`}
        </OutlineButton>
        {canRetry && (
          <PrimaryButton
            fullWidth
            left={<ArrowClockwiseIcon />}
            onClick={() => onAction({ type: "retry" })}
          >{t`Retry`}</PrimaryButton>
        )}
      </Buttons>
    </Body>
  );
}
