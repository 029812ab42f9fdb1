/*
 * Draws a search input in a frame, with an icon before it and an optional hint after it. The text
 * belongs to the caller: typing only reports the new value, and the same value decides whether the
 * hint is there.
 */
import { t } from "@lingui/core/macro";
import { MagnifyingGlassIcon } from "@phosphor-icons/react/MagnifyingGlass";
import type { KeyboardEventHandler, ReactNode, Ref } from "react";
import styled from "styled-components";
import { filledFieldStyle } from "../field/field-style.ts";

/**
 * A label, so that a click on the icon or the padding gives the input the keyboard without any
 * handler.
 */
const Frame = styled.label`
  --field-radius: 11px;
  display: flex;
  align-items: center;
  gap: 8px;
  width: 100%;
  min-width: 0;
  height: 36px;
  padding: 0 12px;
  color: var(--text-muted);
  ${filledFieldStyle}

  &:focus-within {
    border-color: var(--blue);
  }

  svg {
    flex: none;
  }

  input {
    flex: 1;
    min-width: 0;
    border: 0;
    outline: none;
    background: transparent;
    color: var(--text-primary);
    font-size: 13px;
  }

  input::placeholder {
    color: var(--text-muted);
  }
`;

interface SearchFieldProps {
  value: string;
  onChange: (value: string) => void;
  /**
   * Also the accessible name of the input, which has no visible label; a translated default stands
   * in when it is left out.
   */
  placeholder?: string;
  onKeyDown?: KeyboardEventHandler<HTMLInputElement>;
  /** In place of the magnifier. */
  icon?: ReactNode;
  /** Stands at the end while nothing is typed. */
  hint?: ReactNode;
  /** The input, for callers that give it the keyboard. */
  ref?: Ref<HTMLInputElement>;
}

export function SearchField(props: SearchFieldProps) {
  const { value, onChange, placeholder = t`Search…`, onKeyDown, icon, hint, ref } = props;
  return (
    <Frame>
      {icon ?? <MagnifyingGlassIcon size={14} />}
      <input
        ref={ref}
        value={value}
        placeholder={placeholder}
        aria-label={placeholder}
        spellCheck={false}
        data-search=""
        onChange={({ target }) => onChange(target.value)}
        onKeyDown={onKeyDown}
      />
      {!value && hint}
    </Frame>
  );
}
