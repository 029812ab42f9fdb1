import { observer } from "mobx-react-lite";
import { useEffect } from "react";
import styled from "styled-components";
import type { ComputerCard } from "#shared/runtime/computers/card/computer-card.ts";
import { computerStatusTooltip } from "#shared/runtime/computers/card/status-tooltip.ts";
import { statsLifetimeMs } from "#shared/runtime/computers/panel/actions/setup-actions.ts";
import { ComputerIcon } from "../../../components/icon/computer-icon.tsx";
import { CardIcon } from "../../../components/page/card.ts";
import { Tooltip } from "../../../components/tooltip/tooltip.tsx";

const Icon = styled(CardIcon)`
  position: relative;
  margin: 0;
`;

const Dot = styled.span`
  position: absolute;
  right: -2px;
  bottom: -2px;
  width: 8px;
  height: 8px;
  border-radius: 50%;
  forced-color-adjust: none;
`;

/** The icon of a computer and how it stands. Its tooltip also tells how busy it is. */
export const ComputerBadge = observer(function ComputerBadge({ card }: { card: ComputerCard }) {
  const { isProvisioned, isUnlinked, platform, statusColor, type } = card;
  return (
    <Tooltip content={<StatusTooltip card={card} />} side="right">
      <Icon onPointerEnter={() => loadStats(card)}>
        <ComputerIcon type={type ?? ""} platform={platform ?? ""} size={18} />
        {isProvisioned && !isUnlinked && <Dot style={{ background: statusColor }} />}
      </Icon>
    </Tooltip>
  );
});

const StatusTooltip = observer(function StatusTooltip({ card }: { card: ComputerCard }) {
  useEffect(() => {
    const timer = setInterval(() => loadStats(card), statsLifetimeMs);
    return () => clearInterval(timer);
  }, [card]);
  return computerStatusTooltip(card);
});

function loadStats({ id, isOnline, panel }: ComputerCard) {
  if (isOnline) void panel.actions.setup.loadStats(id);
}
