import type { ComponentProps } from "react";
import styled from "styled-components";

export const ChipRow = styled.ul`
  display: flex;
  flex-wrap: wrap;
  gap: 10px;
  margin: 0;
  padding: 0;
  list-style: none;
`;

/** Holds a card, and what sits on its edges. */
export const Chip = styled.li`
  position: relative;
  max-width: 100%;
`;

const Corner = styled.button`
  position: absolute;
  top: -6px;
  right: -6px;
  display: grid;
  place-content: center;
  width: 18px;
  height: 18px;
  padding: 0;
  border: 1px solid var(--border-strong);
  border-radius: 50%;
  background: var(--bg-elevated);
  color: var(--text-primary);
  opacity: 0;
  transition: opacity 120ms ease-out;

  ${Chip}:hover > &,
  &:focus-visible {
    opacity: 1;
  }

  @media (hover: none) {
    opacity: 1;
  }
`;

/** Shows while the pointer is on its chip. Its click is not the chip's. */
export function CornerButton({ onClick, ...rest }: ComponentProps<"button">) {
  return (
    <Corner
      type="button"
      onMouseDown={(event) => event.preventDefault()}
      {...rest}
      onClick={(event) => {
        event.stopPropagation();
        onClick?.(event);
      }}
    />
  );
}
