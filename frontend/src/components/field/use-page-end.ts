import { useEffect, useEffectEvent } from "react";

/** For a field that is stored once the user leaves it: its page may be closed before, or loaded anew. */
export function usePageEnd(store: () => void) {
  const onEnd = useEffectEvent(store);
  useEffect(() => {
    const end = () => onEnd();
    window.addEventListener("pagehide", end);
    return () => window.removeEventListener("pagehide", end);
  }, []);
}
