/*
 * Lays a row's icon and a checkbox in the same grid cell and lets CSS visibility choose between
 * them, so the swap moves nothing around it. With `onToggle` the slot is a button that handles its
 * own presses; without it, a span that the pointer passes through to the row.
 */
import { CheckSquareIcon } from "@phosphor-icons/react/CheckSquare";
import { SquareIcon } from "@phosphor-icons/react/Square";
import type { ReactNode, SyntheticEvent } from "react";
import styled from "styled-components";
import { bodyLineHeight, fontSizes } from "../tokens/sizes.ts";
import { rowActionsHostClass } from "./row-action-button.tsx";

const side = `${fontSizes.body * bodyLineHeight}px`;

const Slot = styled.button`
  display: grid;
  flex: none;
  place-items: center;
  width: ${side};
  height: ${side};
  padding: 0;
  border: 0;
  border-radius: 4px;
  outline: none;
  background: transparent;
  color: var(--text-muted);

  & > * {
    display: flex;
    grid-area: 1 / 1;
  }

  & > :last-child,
  .${rowActionsHostClass}:hover & > :first-child,
  &:is([data-selected], :focus-visible) > :first-child {
    visibility: hidden;
  }

  .${rowActionsHostClass}:hover & > :last-child,
  &:is([data-selected], :focus-visible) > :last-child {
    visibility: visible;
  }

  &[data-selected] {
    color: var(--accent);
  }

  &:focus-visible {
    box-shadow: 0 0 0 1px var(--border-visible);
  }
`;

interface RowSelectionToggleProps {
  icon: ReactNode;
  selected: boolean;
  size?: number;
  /** Without it the row itself is what selects. */
  onToggle?: () => void;
  "aria-label"?: string;
}

/**
 * The icon of a row that can be selected. A checkbox takes its place while the row is selected, or under the
 * pointer (`rowActionsHostClass`).
 */
export function RowSelectionToggle(props: RowSelectionToggleProps) {
  const { icon, selected, size = 16, onToggle, "aria-label": label } = props;
  const layers = (
    <>
      <span>{icon}</span>
      <span>
        {selected ? <CheckSquareIcon size={size} weight="fill" /> : <SquareIcon size={size} />}
      </span>
    </>
  );
  // React would write false out as `data-selected="false"`, which the selector `[data-selected]`
  // matches too; undefined leaves the attribute off.
  const isSelected = selected || undefined;
  if (!onToggle) {
    return (
      <Slot as="span" aria-hidden data-selected={isSelected} style={{ pointerEvents: "none" }}>
        {layers}
      </Slot>
    );
  }
  // Keys are held back as well as clicks, or a row that acts on Enter would do so when this button
  // is pressed from the keyboard. The default action stays, so Enter and Space still press it.
  const keepFromRow = (event: SyntheticEvent) => event.stopPropagation();
  return (
    <Slot
      type="button"
      aria-label={label}
      aria-pressed={selected}
      data-selected={isSelected}
      onKeyDown={keepFromRow}
      onClick={(event) => {
        keepFromRow(event);
        onToggle();
      }}
    >
      {layers}
    </Slot>
  );
}
