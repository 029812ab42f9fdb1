import { useEffectEvent, useLayoutEffect } from "react";

/**
 * What is typed between asking for a dialog and its field getting the keyboard is meant for that field,
 * not for the message behind it.
 */
export function useEarlyKeys(read: () => string, write: (text: string) => void) {
  const take = useEffectEvent((event: KeyboardEvent) => {
    const { key } = event;
    // Some openers take them for a dialog whose code does so too while it is on its way.
    if (event.ctrlKey || event.metaKey || event.defaultPrevented) return;
    if (key === "Backspace") write(read().slice(0, -1));
    else if (key?.length === 1) write(read() + key);
    else if (key !== "Enter") return;
    event.preventDefault();
    event.stopPropagation();
  });

  useLayoutEffect(() => {
    // It goes to a page of their own along with the keyboard.
    if (window.tovane?.overlay) return;
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    const endInDialog = () =>
      document.activeElement?.matches("[role=dialog] *") && listening.abort();
    window.addEventListener("focusin", endInDialog, options);
    window.addEventListener("keydown", (event) => take(event), options);
    return () => listening.abort();
  }, []);
}
