/*
 * Gives a component a copy function and a flag that turns true after a successful copy and falls
 * back when the time is up.
 */
import { useEffect, useRef, useState } from "react";
import { copyWithMarkup } from "#shared/runtime/ground/page/clipboard.ts";
import { runtime } from "../runtime.ts";

/** Copies a text, and says so for a while. */
export function useCopyFeedback(durationMs = 1500) {
  const [copied, setCopied] = useState(false);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);

  const copy = async (text: string, markup?: string) => {
    const isCopied = markup && copyWithMarkup(text, markup);
    // Plain text is the fallback when there is no markup or copying with it fails.
    if (!isCopied && !(await runtime.copyToClipboard(text))) return;
    setCopied(true);
    // A second copy restarts the full time instead of ending with the first timer.
    clearTimeout(timer.current);
    timer.current = setTimeout(() => setCopied(false), durationMs);
  };
  return { copied, copy };
}
