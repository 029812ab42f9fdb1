import { t } from "@lingui/core/macro";
import { Children, type ReactNode, useState } from "react";
import styled from "styled-components";

export const ShowMoreButton = styled.button.attrs({ type: "button" })`
  border: 0;
  outline: none;
  background: none;
  color: var(--text-muted);
  font-size: 12px;

  &:hover,
  &:focus-visible {
    color: var(--text-secondary);
  }
`;

interface ShowMoreListProps {
  children: ReactNode;
  /** How many are shown at first. */
  cap?: number;
}

export function ShowMoreList({ children, cap = 8 }: ShowMoreListProps) {
  const [isExpanded, setExpanded] = useState(false);
  const items = Children.toArray(children);
  const hiddenCount = items.length - cap;
  return (
    <>
      {isExpanded ? items : items.slice(0, cap)}
      {hiddenCount > 0 && (
        <ShowMoreButton onClick={() => setExpanded(!isExpanded)}>
          {isExpanded ? t`Show less` : t`Show ${hiddenCount} more`}
        </ShowMoreButton>
      )}
    </>
  );
}
