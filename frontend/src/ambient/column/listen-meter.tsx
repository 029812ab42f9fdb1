/*
 * Shows how far listening has come, in a single pill: an error, the wait for the written text, or
 * the moving bars. An error goes before transcribing, and transcribing before the bars. The levels
 * are read in LevelBars alone, so a change of them redraws the bars and not the pill around them.
 * Closing the error and stopping send the same action.
 */
import { t } from "@lingui/core/macro";
import { LockIcon } from "@phosphor-icons/react/Lock";
import { WarningIcon } from "@phosphor-icons/react/Warning";
import { observer } from "mobx-react-lite";
import type { ReactNode } from "react";
import styled from "styled-components";
import { AMBIENT_LEVEL_BARS } from "#shared/types/ambient.ts";
import { SpinnerRing } from "../../components/spinner/spinner-ring.tsx";
import type { AmbientPage } from "../ambient-page.ts";
import { surface } from "../surface.ts";
import { usePiece } from "../window-pieces.ts";
import { StopButton } from "./live-status-row.tsx";

const Pill = styled.div`
  ${surface}
  position: relative;
  display: flex;
  gap: 10px;
  align-items: center;
  justify-content: center;
  min-width: 268px;
  min-height: 52px;
  padding: 6px 50px;
  border-radius: 26px;
  font-size: 14px;
  pointer-events: auto;
`;

const ErrorButton = styled.button`
  display: flex;
  gap: 10px;
  align-items: center;
  border: 0;
  background: transparent;
  color: var(--text-primary);
  text-align: start;

  svg {
    flex: none;
    color: var(--warning);
  }
`;

/**
 * Strict containment takes no size from the bars, so width and height have to be given here.
 */
const Bars = styled.div`
  display: flex;
  align-items: center;
  justify-content: space-between;
  gap: 2px;
  width: 220px;
  height: 24px;
  contain: strict;
  /* The label stands there. */
  mask: radial-gradient(72px 26px, transparent 66%, black);
`;

const Bar = styled.span`
  flex: none;
  width: 2px;
  height: 24px;
  border-radius: 1px;
  background: currentColor;
  transition: height 80ms ease-out, opacity 80ms ease-out;
`;

/**
 * Taken out of the flow, it lies over the bars; with no inset set, the centring of the pill still
 * puts it in the middle.
 */
const Label = styled.span`
  position: absolute;
  color: white;
  font-size: 18px;
  font-weight: 600;
  text-shadow: 0 0 6px black, 0 0 12px black;
  white-space: nowrap;
`;

/**
 * Absolute, so that the lock can come and go without moving the bars. The pill's side padding of
 * 50px leaves the room.
 */
const Side = styled.span`
  position: absolute;
  display: grid;

  &:first-child {
    left: 12px;
  }

  &:last-child {
    right: 9px;
  }
`;

export const ListenMeter = observer(function ListenMeter({ page }: { page: AmbientPage }) {
  const { voiceError, recording, transcribing, latched } = page.state;
  const finish = () => page.send({ type: "finishListen" });
  if (voiceError) {
    return (
      <MeterPill>
        <ErrorButton type="button" aria-label={`${voiceError} ${t`Dismiss`}`} onClick={finish}>
          <WarningIcon size={18} weight="fill" />
          {voiceError}
        </ErrorButton>
      </MeterPill>
    );
  }
  if (transcribing) {
    return (
      <MeterPill>
        <SpinnerRing size={15} color="currentColor" spinDurationS={0.8} />
        {t`Writing it down…`}
      </MeterPill>
    );
  }
  // Shown once recording is on; until then the label says that it is starting.
  const hearing = latched ? t`Hands-free` : t`Listening…`;
  return (
    <MeterPill>
      <Side>
        {latched && (
          <LockIcon role="img" aria-label={t`Listens without a key`} size={16} weight="fill" />
        )}
      </Side>
      <LevelBars page={page} />
      <Label>{recording ? hearing : t`Starting…`}</Label>
      <Side>
        <StopButton label={t`Stop listening`} onClick={finish} />
      </Side>
    </MeterPill>
  );
});

/**
 * A component of its own, so that the hook runs whichever branch is taken. As all three branches
 * return it in the same place, React keeps one element from state to state.
 */
function MeterPill({ children }: { children: ReactNode }) {
  return (
    <Pill ref={usePiece<HTMLDivElement>()} data-ambient-hit="">
      {children}
    </Pill>
  );
}

/** Speech peaks between 0.05 and 0.3. */
const speechGain = 3.2;
/**
 * Stands in while there are no levels, so the row keeps its full number of bars at their least
 * height.
 */
const resting: readonly number[] = Array(AMBIENT_LEVEL_BARS).fill(0);

/** The only thing that is drawn while somebody speaks. */
const LevelBars = observer(function LevelBars({ page }: { page: AmbientPage }) {
  const levels = page.levels.length > 0 ? page.levels : resting;
  return (
    <Bars aria-hidden data-testid="ambient-levels">
      {levels.map((level, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a bar is its place
        <Bar key={place} style={barStyle(level)} />
      ))}
    </Bars>
  );
});

/**
 * A level of 0.1 gives a share of 0.32: about 7.7px high at an opacity of 0.59. Silence still
 * shows 2px at 0.4, and from 0.3125 up the bar stays at its full 24px.
 */
function barStyle(level: number) {
  const share = Math.min(1, level * speechGain);
  return { height: Math.max(2, share * 24), opacity: 0.4 + share * 0.6 };
}
