import { useEffect, useRef, useState } from "react";

const endEvents = ["drop", "dragend", "blur"];

/**
 * What is being dragged over an element. The browser reports each of its children as entered and left,
 * and nothing when the drag ends elsewhere.
 */
export function useDragOver<Kind>() {
  const [kind, setKind] = useState<Kind | null>(null);
  const depth = useRef(0);

  useEffect(() => {
    const end = ({ type, target }: Event) => {
      if (type === "blur" && target !== window) return;
      depth.current = 0;
      setKind(null);
    };
    // Captured, since whoever takes a drop keeps it from going further.
    for (const type of endEvents) window.addEventListener(type, end, true);
    return () => {
      for (const type of endEvents) window.removeEventListener(type, end, true);
    };
  }, []);

  return {
    kind,
    enter(entered: Kind) {
      depth.current++;
      setKind(entered);
    },
    leave() {
      depth.current = Math.max(0, depth.current - 1);
      if (depth.current === 0) setKind(null);
    },
  };
}
