import { useEffect, useState } from "react";

/** Counts whole seconds down to 0, and starts again when the question changes. */
export function useCountdown(seconds: number, question: string): number {
  const start = Math.max(0, Math.ceil(seconds));
  const [remaining, setRemaining] = useState(start);
  const [asked, setAsked] = useState(question);
  if (asked !== question) {
    setAsked(question);
    setRemaining(start);
  }

  useEffect(() => {
    if (start === 0) return;
    const timer = setInterval(() => setRemaining((count) => Math.max(0, count - 1)), 1000);
    return () => clearInterval(timer);
  }, [start]);

  return remaining;
}
