/*
 * Draws a ring with the days left in its middle, or a spinner while the item is being deleted for
 * good. The arc grows with the share of time that has passed, and its colour changes as the days
 * run out. One label serves as both tooltip and accessible name.
 */
import { SpinnerGapIcon } from "@phosphor-icons/react/SpinnerGap";
import styled from "styled-components";
import { OverlayTooltip } from "../../components/tooltip/overlay-tooltip.tsx";
import { TreeRowSpinner } from "../../components/tree/tree-row.tsx";
import { trashCountdown } from "./trash-countdown.ts";

const size = 22;
const stroke = 2.5;
/**
 * Half of a stroke lies outside its circle, so the ring would be cut off at the edge without this:
 * (22 - 2.5) / 2 = 9.75.
 */
const radius = (size - stroke) / 2;
/**
 * Used as the dash length, it makes one dash as long as the ring. Shifted by length * (1 -
 * passed), a quarter of the ring shows when passed is 0.25, from the top on because of the
 * rotation.
 */
const length = 2 * Math.PI * radius;

const Ring = styled.svg`
  flex: none;
  fill: none;
  stroke-width: ${stroke};
  stroke-linecap: round;

  text {
    fill: var(--text-secondary);
    font-size: 11px;
    font-weight: 600;
    text-anchor: middle;
    dominant-baseline: central;
  }
`;

interface TrashStatusProps {
  deletedAt: number;
  /** It is being deleted for good. */
  isLeaving: boolean;
}

/** For how many days a deleted item can still be brought back. */
export function TrashStatus({ deletedAt, isLeaving }: TrashStatusProps) {
  if (isLeaving) {
    return (
      <TreeRowSpinner>
        <SpinnerGapIcon size={15} />
      </TreeRowSpinner>
    );
  }
  const { label, passed, remainingDays } = trashCountdown(deletedAt);
  const middle = size / 2;
  const circle = { cx: middle, cy: middle, r: radius };
  return (
    <OverlayTooltip text={label} side="right">
      <Ring width={size} height={size} role="img" aria-label={label}>
        <circle {...circle} stroke="var(--border)" />
        {passed > 0 && (
          <circle
            {...circle}
            stroke={colorOf(remainingDays)}
            strokeDasharray={length}
            strokeDashoffset={length * (1 - passed)}
            transform={`rotate(-90 ${middle} ${middle})`}
          />
        )}
        <text x={middle} y={middle}>
          {remainingDays}
        </text>
      </Ring>
    </OverlayTooltip>
  );
}

/**
 * 0 to 2 days are in the error colour, 3 and 4 in orange, 5 and more muted.
 */
function colorOf(remainingDays: number): string {
  if (remainingDays < 3) return "var(--error)";
  return remainingDays < 5 ? "var(--orange)" : "var(--text-muted)";
}
