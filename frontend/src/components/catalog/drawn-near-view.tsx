import { type ReactNode, useLayoutEffect, useRef, useState } from "react";

interface DrawnNearViewProps {
  /** As high as what it draws, which must not move when it comes and goes. */
  height: number;
  children: ReactNode;
}

/** Two rows of a catalogue, so that a slow scroll meets no gap. */
const margin = 128;

/** Keeps the place of its content, and draws that only while it is in or near the view. */
export function DrawnNearView({ height, children }: DrawnNearViewProps) {
  const place = useRef<HTMLDivElement>(null);
  const [isNear, setNear] = useState(false);

  useLayoutEffect(() => {
    const element = place.current;
    if (!element) return;
    // The observer answers only after the first frame.
    setNear(element.getBoundingClientRect().top < innerHeight + margin);
    const options = { scrollMargin: `${margin}px` };
    const sight = new IntersectionObserver((entries) => {
      setNear(entries.at(-1)?.isIntersecting === true);
    }, options);
    sight.observe(element);
    return () => sight.disconnect();
  }, []);

  return (
    <div ref={place} style={{ minWidth: 0, minHeight: height }}>
      {isNear && children}
    </div>
  );
}
