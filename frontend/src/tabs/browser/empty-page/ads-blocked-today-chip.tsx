/*
 * Shows a small chip with the number of ads and trackers blocked today, and a tooltip that says
 * what is counted. As an observer it renders again when the observable state it has read changes,
 * so the count stays current while the chip is on screen.
 */
import { t } from "@lingui/core/macro";
import { ShieldCheckIcon } from "@phosphor-icons/react/ShieldCheck";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import { smoothCorners } from "../../../components/tokens/corners.ts";
import { fontSizes, spacing } from "../../../components/tokens/sizes.ts";
import { Tooltip } from "../../../components/tooltip/tooltip.tsx";
import { runtime } from "../../../runtime.ts";

const Chip = styled.div`
  display: flex;
  align-items: center;
  gap: ${spacing.field}px;
  height: 26px;
  padding: 0 ${spacing.md}px;
  background: var(--fill-subtle);
  color: var(--text-secondary);
  font-size: ${fontSizes.small}px;
  ${smoothCorners("13px")}

  b {
    color: var(--text-primary);
    font-weight: 600;
  }
`;

export const AdsBlockedTodayChip = observer(function AdsBlockedTodayChip() {
  const { adblock } = runtime.browser;
  // Covers a missing ad blocker as well as one that is switched off.
  if (!adblock?.enabled) return null;
  return (
    <Tooltip content={t`Ads & trackers blocked today`} side="bottom" align="end">
      <Chip>
        <ShieldCheckIcon size={14} />
        <b>{adblock.blockedTodayLabel}</b> {t`blocked today`}
      </Chip>
    </Tooltip>
  );
});
