import { useEffect, useState } from "react";

/** So often has the page come into view again. Who looks at it now has read nothing there while another tab was in front. */
export function useLooks(): number {
  const [looks, setLooks] = useState(0);
  useEffect(() => {
    const note = () => document.visibilityState === "visible" && setLooks((count) => count + 1);
    document.addEventListener("visibilitychange", note);
    return () => document.removeEventListener("visibilitychange", note);
  }, []);
  return looks;
}
