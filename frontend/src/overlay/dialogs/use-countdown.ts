import { useEffect, useState } from "react";
import { useLooks } from "../../components/use-looks.ts";

/** Counts whole seconds down to 0, and starts again when the question changes or comes into view. */
export function useCountdown(seconds: number, question: string): number {
  const start = Math.max(0, Math.ceil(seconds));
  const [remaining, setRemaining] = useState(start);
  const moment = `${useLooks()} ${question}`;
  const [asked, setAsked] = useState(moment);
  if (asked !== moment) {
    setAsked(moment);
    setRemaining(start);
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: the first second is a whole one each time
  useEffect(() => {
    if (start === 0) return;
    const timer = setInterval(() => setRemaining((count) => Math.max(0, count - 1)), 1000);
    return () => clearInterval(timer);
  }, [start, asked]);

  return remaining;
}
