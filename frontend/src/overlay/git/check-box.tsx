/*
 * Draws a button with the role of a checkbox, whose state is wholly the isChecked prop: a click
 * changes nothing here. Preventing the default of mousedown keeps the focus from moving to it. The
 * fixed props follow the spread ones, so a caller can't replace the role or the type.
 */
import { CheckIcon } from "@phosphor-icons/react/Check";
import type { ComponentProps } from "react";
import styled from "styled-components";

const Box = styled.button`
  display: grid;
  flex: none;
  place-items: center;
  width: 16px;
  height: 16px;
  padding: 0;
  border: 1px solid var(--border-visible);
  border-radius: 4px;
  outline: none;
  background: none;
  color: var(--on-media-text);

  &[aria-checked="true"] {
    border-color: var(--blue-strong);
    background: var(--blue-strong);
  }

  &:focus-visible {
    box-shadow: 0 0 0 2px var(--border-visible);
  }
`;

interface CheckBoxProps extends ComponentProps<"button"> {
  isChecked: boolean;
}

/** Leaves the keyboard where it is. */
export function CheckBox({ isChecked, ...rest }: CheckBoxProps) {
  return (
    <Box
      {...rest}
      type="button"
      role="checkbox"
      aria-checked={isChecked}
      onMouseDown={(event) => event.preventDefault()}
    >
      {isChecked && <CheckIcon size={11} weight="bold" />}
    </Box>
  );
}
