/*
 * Shows the first children and a button that reveals the rest or hides it again. What is to be
 * shown is drawn in pieces: as long as some is missing, an empty element at the end watches for
 * the view and asks for the next piece.
 */
import { t } from "@lingui/core/macro";
import { Children, type ReactNode, useEffect, useRef, useState } from "react";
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

/** More than a window shows. Hundreds of rows full of controls would take longer than a frame. */
const drawnTogether = 24;

export function ShowMoreList({ children, cap = 8 }: ShowMoreListProps) {
  const [isExpanded, setExpanded] = useState(false);
  const [drawnCount, setDrawnCount] = useState(drawnTogether);
  // Leaves out null, undefined and booleans, so children that draw nothing are not counted.
  const items = Children.toArray(children);
  // For 60 items and a cap of 8 this is 52; at 0 or below there is no button.
  const hiddenCount = items.length - cap;
  const shownCount = isExpanded ? items.length : Math.min(cap, items.length);
  const toggle = () => {
    setExpanded(!isExpanded);
    // Otherwise a list that had grown to hundreds of rows would draw them all at once when it is
    // opened again.
    setDrawnCount(drawnTogether);
  };
  return (
    <>
      {items.slice(0, Math.min(shownCount, drawnCount))}
      {shownCount > drawnCount && (
        <ListEnd key={drawnCount} onNear={() => setDrawnCount(drawnCount + drawnTogether)} />
      )}
      {hiddenCount > 0 && (
        <ShowMoreButton onClick={toggle}>
          {isExpanded ? t`Show less` : t`Show ${hiddenCount} more`}
        </ShowMoreButton>
      )}
    </>
  );
}

/** Tells once that the end of what is drawn comes near the view. */
function ListEnd({ onNear }: { onNear(): void }) {
  const end = useRef<HTMLDivElement>(null);
  // Stays the first callback. That is enough, since the key in the list makes a new element for
  // each count: the one at 24 asks for 48, the next for 72.
  const near = useRef(onNear);
  useEffect(() => {
    if (!end.current) return;
    const observer = new IntersectionObserver(
      (entries) => entries.some(({ isIntersecting }) => isIntersecting) && near.current(),
      { scrollMargin: "400px" },
    );
    observer.observe(end.current);
    return () => observer.disconnect();
  }, []);
  return <div ref={end} />;
}
