import { type ReactElement, type ReactNode, useLayoutEffect, useRef, useState } from "react";
import styled from "styled-components";

/** A quick scroll meets no gap. */
const margin = 800;
/** Most visits to the settings are over before. */
const restMs = 3000;

/** Beyond the view it costs neither layout nor paint. */
const Place = styled.div`
  min-width: 0;
  content-visibility: auto;
  contain-intrinsic-height: auto none;
`;

/** What is drawn one after the other while the page has nothing else to do. All at once would take many frames. */
const waiting = new Set<() => void>();

/** Not every browser says when it is idle. */
const onIdle = globalThis.requestIdleCallback ?? ((run: () => void) => setTimeout(run, 50));

function drawWhenIdle(draw: () => void) {
  waiting.add(draw);
  if (waiting.size === 1) onIdle(drawNext);
}

function drawNext() {
  const [draw] = waiting;
  if (!draw) return;
  draw();
  waiting.delete(draw);
  if (waiting.size > 0) onIdle(drawNext);
}

interface DrawnLaterProps {
  /** Of what it draws, or the least that this takes. */
  height: number;
  /** For what a link to its section shows first. */
  atOnce?: boolean;
  className?: string;
  children: ReactNode;
}

/**
 * Draws its content when that comes near the view, or when the settings have been open for a while, since the
 * browser's own search finds only what is there. From then on it stays, with the keyboard and what was typed in it.
 */
export function DrawnLater({ height, atOnce = false, className, children }: DrawnLaterProps) {
  const place = useRef<HTMLDivElement>(null);
  const [isDrawn, setDrawn] = useState(atOnce);

  useLayoutEffect(() => {
    const element = place.current;
    if (isDrawn || !element) return;
    // The observer answers only after the first frame.
    const { top, bottom } = element.getBoundingClientRect();
    if (bottom > -margin && top < innerHeight + margin) return setDrawn(true);
    const sight = new IntersectionObserver(
      (entries) => entries.some(({ isIntersecting }) => isIntersecting) && setDrawn(true),
      { scrollMargin: `${margin}px` },
    );
    sight.observe(element);
    const draw = () => setDrawn(true);
    const rest = setTimeout(() => drawWhenIdle(draw), restMs);
    // The next Tab may come before the observer has answered, and would pass over what is not there.
    const drawNextToFocus = ({ target }: FocusEvent) =>
      element.previousElementSibling?.contains(target as Node) && draw();
    document.addEventListener("focusin", drawNextToFocus);
    return () => {
      document.removeEventListener("focusin", drawNextToFocus);
      sight.disconnect();
      clearTimeout(rest);
      waiting.delete(draw);
    };
  }, [isDrawn]);

  return (
    <Place ref={place} className={className} style={{ minHeight: height }}>
      {isDrawn && children}
    </Place>
  );
}

const drawnTogether = 10;

/** Stands in a card like a row. */
const Part = styled(DrawnLater)`
  * + &,
  & + * {
    border-top: 1px solid var(--border);
  }
`;

interface LateRowsProps {
  /** With the line above it. */
  rowHeight: number;
  children: readonly ReactElement[];
}

/** Rows of a card: the first of them at once, the others later. */
export function LateRows({ rowHeight, children: rows }: LateRowsProps) {
  const parts = [];
  for (let start = drawnTogether; start < rows.length; start += drawnTogether) {
    const part = rows.slice(start, start + drawnTogether);
    parts.push(
      <Part key={start} height={part.length * rowHeight}>
        {part}
      </Part>,
    );
  }
  return (
    <>
      {rows.slice(0, drawnTogether)}
      {parts}
    </>
  );
}
