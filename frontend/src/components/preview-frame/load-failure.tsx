import { t } from "@lingui/core/macro";
import { ArrowClockwiseIcon } from "@phosphor-icons/react/ArrowClockwise";
import { WarningIcon } from "@phosphor-icons/react/Warning";
import styled from "styled-components";
import { Button } from "../button/button.tsx";
import { fontSizes, spacing } from "../tokens/sizes.ts";

const Panel = styled.div`
  position: absolute;
  inset: 0;
  display: flex;
  flex-direction: column;
  align-items: center;
  justify-content: center;
  gap: ${spacing.md}px;
  color: var(--text-secondary);
  font-size: ${fontSizes.body}px;
`;

export function LoadFailure({ onRetry }: { onRetry(): void }) {
  return (
    <Panel role="alert">
      <WarningIcon size={20} weight="fill" />
      {t`Couldn’t load this file.`}
      <Button $size="sm" left={<ArrowClockwiseIcon size={14} />} onClick={() => onRetry()}>
        {t`Retry`}
      </Button>
    </Panel>
  );
}
