import { type RefObject, useEffect } from "react";

const unusable = ":disabled, [inert] *";

/**
 * A control that is disabled while it has the keyboard, as "Save" is during its request, would lose it to the page,
 * where Tab leads nowhere. The panel takes it instead, and gives it back once the control can be used again.
 */
export function FocusKeeper({ panel }: { panel: RefObject<HTMLElement | null> }) {
  useEffect(() => {
    const element = panel.current;
    if (!element) return;
    let disabled: HTMLElement | null = null;
    const observer = new MutationObserver(() => {
      const focused = document.activeElement;
      if (
        focused instanceof HTMLElement &&
        element.contains(focused) &&
        focused.matches(unusable)
      ) {
        disabled = focused;
        element.ariaBusy = "true";
        element.focus({ preventScroll: true });
      } else if (disabled && !(disabled.isConnected && disabled.matches(unusable))) {
        element.ariaBusy = null;
        if (focused === element) disabled.focus({ preventScroll: true });
        disabled = null;
      }
    });
    const attributeFilter = ["disabled", "inert"];
    observer.observe(element, { subtree: true, childList: true, attributeFilter });
    return () => observer.disconnect();
  }, [panel]);
  return null;
}
