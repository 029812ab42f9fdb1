import type { ReactNode } from "react";
import styled from "styled-components";

const Track = styled.button`
  position: relative;
  flex: none;
  width: 34px;
  height: 18px;
  border: 0;
  border-radius: 9px;
  outline: none;
  background: var(--fill-hover);
  transition: background-color var(--switch-time);

  &:focus-visible {
    box-shadow: 0 0 0 2px var(--border-visible);
  }

  &[aria-disabled="true"] {
    opacity: 0.5;
    cursor: not-allowed;
  }
`;

const BlueTrack = styled(Track)`
  --switch-time: 150ms;

  &[aria-checked="true"] {
    background: var(--blue);
  }
`;

const GreenTrack = styled(Track)`
  --switch-time: 200ms;
  background: var(--fill-subtle);

  &[aria-checked="true"] {
    background: var(--success);
  }
`;

/** The round part of a switch. */
export const SwitchKnob = styled.span`
  position: absolute;
  top: 2px;
  left: 2px;
  width: 14px;
  height: 14px;
  border-radius: 50%;
  background: var(--on-media-text);
  box-shadow: 0 0 2px var(--scrim);
  transition: transform var(--switch-time);

  [aria-checked="true"] > & {
    transform: translateX(16px);
  }
`;

interface ToggleProps {
  checked: boolean;
  /** Gets no state: the caller turns its own. */
  onChange: () => void;
  disabled?: boolean;
  "aria-label"?: string;
}

/** Unlike a disabled button, it keeps the keyboard: most are out of use only while a change is saved. */
export function Toggle({ checked, onChange, disabled, ...rest }: ToggleProps) {
  return (
    <BlueTrack
      {...rest}
      type="button"
      role="switch"
      aria-checked={checked}
      aria-disabled={disabled}
      onClick={() => disabled || onChange()}
    >
      <SwitchKnob />
    </BlueTrack>
  );
}

interface SwitchButtonProps {
  on: boolean;
  onClick: () => void;
  children: ReactNode;
  "aria-label"?: string;
}

/** The switch of a row of settings, with its `SwitchKnob`. */
export function SwitchButton({ on, onClick, ...rest }: SwitchButtonProps) {
  return <GreenTrack {...rest} type="button" role="switch" aria-checked={on} onClick={onClick} />;
}
