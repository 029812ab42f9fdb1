/*
 * Plays one entrance animation on mount around whatever children it is given.
 */
import { type ReactNode, useLayoutEffect, useRef } from "react";
import { prefersStillness } from "../../components/tokens/motion.ts";

/** Unfolds its content once, and then follows its height. */
export function GrowIn({ children }: { children: ReactNode }) {
  const boxRef = useRef<HTMLDivElement>(null);
  // A layout effect runs before the browser paints, so the content does not flash at full height
  // first.
  useLayoutEffect(() => {
    const box = boxRef.current;
    if (!box || prefersStillness()) return;
    // The height in pixels holds only while the animation runs. Afterwards the box is as tall as
    // its content again.
    const size = { height: ["0", `${box.scrollHeight}px`], overflow: ["hidden", "hidden"] };
    box.animate(size, { duration: 280, easing: "ease" });
    box.animate({ opacity: [0, 1] }, { duration: 200, easing: "ease" });
  }, []);
  return <div ref={boxRef}>{children}</div>;
}
