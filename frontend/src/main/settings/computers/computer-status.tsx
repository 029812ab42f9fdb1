import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import type { ComputerCard } from "#shared/runtime/computers/card/computer-card.ts";
import { oneLine } from "../../../components/tokens/one-line.ts";
import { bodyLineHeight, fontSizes, spacing } from "../../../components/tokens/sizes.ts";
import { Tooltip } from "../../../components/tooltip/tooltip.tsx";

const Line = styled.div`
  display: flex;
  align-items: center;
  gap: ${spacing.field}px;
  width: fit-content;
  max-width: 100%;
  color: var(--text-secondary);
  font-size: ${fontSizes.body}px;
  line-height: ${bodyLineHeight};
  cursor: default;
`;

const State = styled.span`
  flex: none;
  color: var(--text-primary);
`;

const Description = styled.span`
  color: var(--text-muted);
  ${oneLine}
`;

const Detail = styled.p`
  color: var(--text-secondary);
  font-size: ${fontSizes.small}px;
  line-height: ${bodyLineHeight};
  overflow-wrap: anywhere;
`;

/** How a computer stands, and what it is. Before it is there, and after it has gone, only the latter. */
export const ComputerStatus = observer(function ComputerStatus({ card }: { card: ComputerCard }) {
  const { description, isCurrentDevice, isUnlinked, statusDetail, statusLabel } = card;
  const hasState = card.isProvisioned && !isUnlinked;
  return (
    <>
      <Tooltip
        content={isUnlinked ? t`This computer is unlinked` : card.subtitleDetail}
        side="bottom"
        align="start"
      >
        <Line>
          {hasState && <State role="status">{statusLabel}</State>}
          <Description>{isCurrentDevice && hasState ? t`This device` : description}</Description>
        </Line>
      </Tooltip>
      {hasState && statusDetail !== statusLabel && <Detail>{statusDetail}</Detail>}
    </>
  );
});
