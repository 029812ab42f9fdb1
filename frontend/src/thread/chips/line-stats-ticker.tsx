/*
 * Shows added and removed line counts, each left out at zero, and rolls the old number out while
 * the new one rolls in. Each count compares the value it is given with the one it last showed, and
 * keeps the old one in state until its leaving animation ends.
 */
import { useState } from "react";
import styled, { keyframes } from "styled-components";
import type { LineStats } from "#shared/runtime/conversation/thread/display/file-edit-lines.ts";
import { fontSizes } from "../../components/tokens/sizes.ts";

const rollMs = 280;

const rollIn = keyframes`from { opacity: 0; translate: 0 100%; }`;
const rollOut = keyframes`to { opacity: 0; translate: 0 -100%; }`;

const Ticker = styled.span`
  display: inline-flex;
  flex: none;
  gap: 5px;
  font-size: ${fontSizes.small}px;
  font-variant-numeric: tabular-nums;
  white-space: nowrap;
`;

/** All digits are as wide, so the width that it grows to needs no measuring. */
const Window = styled.span`
  position: relative;
  display: inline-block;
  overflow: clip;
  transition: width ${rollMs}ms;
`;

const Arriving = styled.span`
  display: inline-block;
  animation: ${rollIn} ${rollMs}ms;

  @media (prefers-reduced-motion: reduce) {
    animation: none;
  }
`;

/**
 * Taken out of the flow, it overlaps the arriving number instead of standing beside it.
 */
const Leaving = styled.span`
  position: absolute;
  left: 0;
  animation: ${rollOut} ${rollMs}ms forwards;

  @media (prefers-reduced-motion: reduce) {
    display: none;
  }
`;

/** "+12 -3", whose numbers roll when they change. */
export function LineStatsTicker({ added, removed }: LineStats) {
  return (
    <Ticker>
      {added > 0 && <Count sign="+" value={added} color="var(--success)" />}
      {removed > 0 && <Count sign="-" value={removed} color="var(--error)" />}
    </Ticker>
  );
}

function Count({ sign, value, color }: { sign: string; value: number; color: string }) {
  const [shown, setShown] = useState<{ value: number; before?: number }>({ value });
  // Setting state while rendering makes React render again at once with the old number at hand,
  // and the comparison keeps this from looping. From 9 to 12 the state becomes value 12 with
  // before 9, the window widens from 1ch to 2ch, and the key 12 mounts both numbers anew so that
  // their animations start afresh.
  if (shown.value !== value) setShown({ value, before: shown.value });
  return (
    <span style={{ color }}>
      {sign}
      <Window style={{ width: `${String(value).length}ch` }}>
        {shown.before === undefined ? (
          value
        ) : (
          <span key={value}>
            <Leaving aria-hidden onAnimationEnd={() => setShown({ value })}>
              {shown.before}
            </Leaving>
            <Arriving>{value}</Arriving>
          </span>
        )}
      </Window>
    </span>
  );
}
