import { type ComponentType, type ReactNode, type Ref, useEffect, useRef, useState } from "react";

interface DrawnNearViewProps {
  /** Draws at once. */
  isNear: boolean;
  /** Has the size of the content, and stands in its place until then. */
  Frame: ComponentType<{ ref: Ref<HTMLDivElement> }>;
  children: ReactNode;
}

/** Hundreds of rows full of controls take longer than a frame. Each is drawn when it comes near the view, and stays. */
export function DrawnNearView({ isNear, Frame, children }: DrawnNearViewProps) {
  const [hasComeNear, setComeNear] = useState(isNear);
  const isDrawn = hasComeNear || isNear;
  const frame = useRef<HTMLDivElement>(null);

  useEffect(() => {
    if (isDrawn || !frame.current) return;
    const observer = new IntersectionObserver(
      (entries) => entries.some(({ isIntersecting }) => isIntersecting) && setComeNear(true),
      { scrollMargin: "400px" },
    );
    observer.observe(frame.current);
    return () => observer.disconnect();
  }, [isDrawn]);

  return isDrawn ? children : <Frame ref={frame} />;
}
