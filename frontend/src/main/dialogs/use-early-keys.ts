import { useEffectEvent, useLayoutEffect } from "react";

/**
 * What is typed between asking for a dialog and its field getting the keyboard is meant for that field,
 * not for the message behind it.
 */
export function useEarlyKeys(read: () => string, write: (text: string) => void) {
  const take = useEffectEvent((event: KeyboardEvent) => {
    const { key } = event;
    if (event.ctrlKey || event.metaKey) return;
    if (key === "Backspace") write(read().slice(0, -1));
    else if (key?.length === 1) write(read() + key);
    else if (key !== "Enter") return;
    event.preventDefault();
    event.stopPropagation();
  });

  useLayoutEffect(() => {
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    const endInDialog = () =>
      document.activeElement?.matches("[role=dialog] *") && listening.abort();
    window.addEventListener("focusin", endInDialog, options);
    window.addEventListener("keydown", (event) => take(event), options);
    return () => listening.abort();
  }, []);
}
